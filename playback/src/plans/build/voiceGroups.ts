import { PLAYBACK_PLAN_VOICE_ID_STRIDE } from "@corvane/agent";

/** The engine tells the notes and regions of a track apart by these numbers. The plan's limits see to it that they suffice. */
export function createVoiceGroupAllocator(engineTrackId: number): () => number {
  let count = 0;
  return () => engineTrackId * PLAYBACK_PLAN_VOICE_ID_STRIDE + ++count;
}
