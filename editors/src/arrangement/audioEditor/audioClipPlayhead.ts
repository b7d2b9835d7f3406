import { type PlacedAudio, sourceSecondsAtBeat } from "@corvane/page/appState";
import { readPlayheadBeats } from "@corvane/playback/host";

/** The second of the source that is being heard; null while the playhead is outside the clip. */
export const audioClipPlayheadSeconds = (clip: PlacedAudio): number | null =>
  sourceSecondsAtBeat(clip, readPlayheadBeats());
