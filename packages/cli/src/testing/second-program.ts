// A program of its own, for tests: it reopens a session file and sends one message, through the package's exports.
import * as cli from "../index";

export async function reopenAndSend(file: string, agentDir: string, text: string): Promise<void> {
  const sessionManager = cli.SessionManager.open(file);
  const cwd = sessionManager.getCwd();
  const settingsManager = cli.SettingsManager.create(cwd, agentDir, { projectTrusted: true });
  const resourceLoaderOptions = { extensionFactories: cli.builtInExtensions };
  const services = await cli.createAgentSessionServices({ cwd, agentDir, settingsManager, resourceLoaderOptions });
  const { session } = await cli.createAgentSessionFromServices({ services, sessionManager });
  session.subscribe((event) => {
    const update = event.type === "message_update" ? event.assistantMessageEvent : undefined;
    if (update?.type === "text_delta") process.stdout.write(update.delta ?? "");
  });
  await session.prompt(text);
  await session.dispose();
}
