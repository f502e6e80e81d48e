export { Overview } from "./Overview";
export { type OverviewControl, useOverview } from "./use-overview";
