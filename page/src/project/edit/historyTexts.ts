import type { HistoryDirection } from "@corvane/agent";
import { type HistoryNotice, postHistoryNotice } from "../core/history/historyNotice.ts";

/** What an undo or redo has to say; it is silent when all went well. */
type HistoryMessage = keyof typeof TEXTS;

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

export const tellHistory = (type: HistoryNotice["type"], message: HistoryMessage, direction: HistoryDirection): void =>
  postHistoryNotice({ type, message: historyText(message, direction) });
