import type { EditorTarget } from "../../appState/selectionSlice.ts";
import { defineStorePort } from "../../store/storePort.ts";
import type { HistoryGesture } from "../core/history/historyGesture.ts";

/** Brings an edited script back to the project. */
interface ScriptCommitPort {
  commitActiveScript(...edit: ScriptCommit): void;
}

export type ScriptCommit = [
  script: string | ((current: string, target: EditorTarget) => string),
  preferred?: EditorTarget,
  /** The clip becomes at least this long. */
  lengthBeats?: number,
  gesture?: HistoryGesture,
];

export const scriptCommitPort = defineStorePort<ScriptCommitPort>("scriptCommit", "page/agentStore");
