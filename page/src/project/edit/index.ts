export * from "./agentRevert.ts";
export { type HistoryApplied, onHistoryApplied } from "./runHistoryStep.ts";
export * from "./undoRedo.ts";
