/*
 * Holds the sentences that follow an undo or redo, and posts them as notices. A message and a
 * direction together pick one text, and where the agent's work is concerned the notice also gets a
 * button that leads to its changes. Recordings that an undo has parted are told of separately, by
 * comparing two views.
 */
import type { HistoryDirection, NoticeAction } from "@corvane/agent";
import { type AppView, getAppView } from "../../appState/appView.ts";
import { shellStore } from "../../appState/shellSlice.ts";
import { type HistoryNotice, postHistoryNotice } from "../core/history/historyNotice.ts";
import { currentProjectSession } from "../core/projectSession.ts";
import { partedRecordingsNotice } from "../read/recordingsNotice.ts";
import { hasAgentProjectChangeSeen } from "./analytics/changeDisposition.ts";

/** What an undo or redo has to say; it is silent when all went well. */
type HistoryMessage = keyof typeof TEXTS;

/**
 * The keys are the messages that callers may pass, so a new entry here is all that a new message
 * needs. The type check demands a text for both directions.
 */
const TEXTS = {
  nothing: {
    undo: "Nothing was undone: those changes were edited again since.",
    redo: "Nothing was redone: those changes were edited again since.",
  },
  partial: {
    undo: "Undo kept the parts that were edited again since.",
    redo: "Redo kept the parts that were edited again since.",
  },
  covered: {
    undo: "Nothing was undone: other clips are in that place.",
    redo: "Nothing was redone: other clips are in that place.",
  },
  partlyCovered: {
    undo: "Undo didn't put every clip back as it was: others are in the way.",
    redo: "Redo didn't put every clip back as it was: others are in the way.",
  },
  // What was done stays true when the next step says the opposite.
  agentRevert: {
    undo: "Undone: this brought back the agent’s changes that you had taken back.",
    redo: "Redone: this took the agent’s changes back again.",
  },
  newTrack: {
    undo: "Undone on a new track: other clips are in the old place.",
    redo: "Redone on a new track: other clips are in the old place.",
  },
  meter: {
    undo: "Some notes were not undone: they were edited under a different time signature.",
    redo: "Some notes were not redone: they were edited under a different time signature.",
  },
  noRecord: {
    undo: "Undone, but it can no longer be redone: its saved record is no longer available.",
    redo: "Redone, but it can no longer be undone: its saved record is no longer available.",
  },
  lost: {
    undo: "That change could not be undone: its saved record is no longer available.",
    redo: "That change could not be redone: its saved record is no longer available.",
  },
  blocked: {
    undo: "Could not confirm an earlier change was saved. Try Undo again.",
    redo: "Could not confirm an earlier change was saved. Try Redo again.",
  },
  unknown: {
    undo: "Could not confirm the undo was saved. Try Undo again.",
    redo: "Could not confirm the redo was saved. Try Redo again.",
  },
  rejected: { undo: "Could not undo.", redo: "Could not redo." },
} as const satisfies Record<string, Record<HistoryDirection, string>>;

export const historyText = (message: HistoryMessage, direction: HistoryDirection): string => TEXTS[message][direction];

/**
 * The button comes with "agentRevert" in both directions, but with "nothing" and "partial" only on
 * undo, and only if an agent's change was seen in the open project. So "partial" with "undo" may
 * have it, while "partial" with "redo" never does.
 */
export function tellHistory(type: HistoryNotice["type"], message: HistoryMessage, direction: HistoryDirection): void {
  const isAboutLaterEdits = direction === "undo" && (message === "nothing" || message === "partial");
  const isAgentsWork =
    message === "agentRevert" ||
    (isAboutLaterEdits && hasAgentProjectChangeSeen(currentProjectSession()?.projectId ?? ""));
  // Without the agent's work, the spread adds nothing, and the notice has no action at all.
  // SHOW_CHANGES is declared further down, which works because it is read only when this is
  // called, after the module has loaded.
  postHistoryNotice({ type, message: historyText(message, direction), ...(isAgentsWork && { action: SHOW_CHANGES }) });
}

/** After an undo, or a revert of the agent's work, with the view until then. */
export function tellOfPartedRecordings(before: AppView): void {
  // The second view is read here, so this must be called once the change shows in it. Each message
  // becomes a notice of its own, and an empty result posts none.
  for (const message of partedRecordingsNotice(before, getAppView())) postHistoryNotice({ type: "info", message });
}

/** Where the agent's work is taken back: no undo does that. */
const SHOW_CHANGES: NoticeAction = {
  label: "Agent’s changes",
  // Runs when the button is pressed, perhaps long after the notice was posted, so the store is
  // read then and not beforehand. It only changes what is shown, and takes nothing back itself.
  run() {
    shellStore.getState().showEditors();
    shellStore.getState().setRightPanelTab("diffs");
  },
};
