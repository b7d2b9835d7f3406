import { barsToBeats } from "@corvane/midi-shared";
import type { AppView } from "@corvane/page/appState";
import { getActiveTimeSignature, selectNotesByTrack } from "@corvane/page/project/read";
import { createCurrentValue } from "@corvane/page/store";
import type { NotesByTrack } from "../host/index.ts";
import { nextTask } from "../plans/build/pauses.ts";
import type { PlaybackRefreshResult } from "./playbackRefresh.ts";

/** Null when nothing plays that could take the change over. */
type AdoptWhilePlaying = () => Promise<PlaybackRefreshResult> | null;

const adoption = createCurrentValue<AdoptWhilePlaying>();

export const bindAdoptWhilePlayingRefresher = adoption.bind;

/** Takes the project over as it is now, without a stop. */
export const adoptWhilePlaying: AdoptWhilePlaying = () => adoption.current()?.() ?? null;

type AcceptedView = Pick<AppView, "projectId" | "entities" | "lists" | "activeCompositionSettings">;

export function createAdoptWhilePlayingRefresher({
  isPlaying,
  readAccepted,
  refreshTransport,
}: {
  readonly isPlaying: () => boolean;
  readonly readAccepted: () => AcceptedView;
  readonly refreshTransport: (notesByTrack: NotesByTrack, lengthBeats: number) => Promise<PlaybackRefreshResult>;
}): AdoptWhilePlaying {
  async function adopt(): Promise<PlaybackRefreshResult> {
    // An edit is shown first. After a stop meanwhile, the next start builds the plan.
    await nextTask();
    if (!isPlaying()) return { ok: true };
    const view = readAccepted();
    const bars = view.activeCompositionSettings.compositionLength;
    return refreshTransport(selectNotesByTrack(view), barsToBeats(bars, getActiveTimeSignature(view)));
  }
  return () => (isPlaying() ? adopt() : null);
}
