// The requests that are declared but have no handler yet, and so are answered as unknown. A name leaves the list when
// its handler comes: the table compiles neither with both nor with none.

export type Unbuilt = [
  // Support
  "onboarding.folders",
  "onboarding.tools",
  "onboarding.finish",
  "about.info",
  "about.openFolder",
  "update.check",
  "update.install",
  "report.info",
  "report.summarize",
  "report.build",
  "report.save",
  "report.send",
][number];
