/*
 * Tells whether pending sync stands in the way of editing an earlier message, and puts failures
 * into words for the user. The texts serve both the editor's own refusals and the translation of
 * thrown errors. Nothing is cached: the sync check reads the stores at each call.
 */
import { agentRevertRejected, matchEdgeFailure } from "@corvane/agent";
import { projectStore } from "@corvane/page/project/catalog";
import { isOffline, syncStore } from "@corvane/page/project/sync";
import { sessionStore } from "@corvane/page/session";
import { isRecord } from "@corvane/sound-catalog";
import type { ChatMessage } from "../../session/chatMessage.ts";

export const HISTORICAL_EDIT_FAILED = "Unable to submit this edit. Please try again.";
const HISTORICAL_EDIT_IRREVERSIBLE = "This step cannot be undone automatically.";
export const HISTORICAL_EDIT_BUSY = "This chat must be idle before editing a previous message.";
export const HISTORICAL_EDIT_UNSYNCED = "Wait for pending changes to sync before editing a previous message.";

/**
 * Each is looked for as a part of the error's message, so one hit is enough.
 */
const IRREVERSIBLE_MARKERS = [
  HISTORICAL_EDIT_IRREVERSIBLE,
  "does not support revert",
  "no instrumentId",
  "supported ops",
];

export function historicalEditErrorMessage(error: unknown): string {
  // A thrown value that is no Error gives an empty text, which matches no marker and falls through
  // to the last line.
  const message = error instanceof Error ? error.message : "";
  if (message.includes("generation already in progress")) return HISTORICAL_EDIT_BUSY;
  if (IRREVERSIBLE_MARKERS.some((marker) => message.includes(marker))) return HISTORICAL_EDIT_IRREVERSIBLE;
  // It says what is in the way: trying again changes nothing about that.
  return matchEdgeFailure(agentRevertRejected, error)?.message ?? HISTORICAL_EDIT_FAILED;
}

/** What a project on this device only has to send waits for its publication: nobody could wait for that. */
export function isSyncPendingWhileOnline(): boolean {
  if (isOffline()) return false;
  const { projectId } = sessionStore.getState();
  const project = projectStore.getState().projects.find(({ id }) => id === projectId);
  // A project that isn't found is treated like one that is not cloud-backed, and doesn't hold up
  // the edit.
  if (project?.lifecycle !== "cloud_backed") return false;
  const { projectSyncPendingCount, projectSyncStatus } = syncStore.getState();
  // With a count of 0, a conflict or a dead sync still blocks the edit.
  return projectSyncPendingCount > 0 || projectSyncStatus === "conflict" || projectSyncStatus === "dead";
}

/**
 * Looks no deeper than the array: what the parts hold is not checked.
 */
export const isChatMessage = (value: unknown): value is ChatMessage =>
  isRecord(value) &&
  typeof value.id === "string" &&
  ["user", "assistant", "system"].includes(value.role as string) &&
  Array.isArray(value.parts);
