import {
  audioWindowLengthBeats,
  buildClearSpanOps,
  type ClearSpanOptions,
  type ClipRecord,
} from "@corvane/project-ops";
import { inActiveMeter, savedTempo, trackClips } from "./clipEditContext.ts";

type PlacedClip = Pick<ClipRecord, "id" | "trackId" | "name" | "startBeat" | "lengthBeats" | "audioState">;

/** Makes room for a clip: what lies where it will be is cut, split or deleted. */
export function clearSpanOps(
  { id, trackId, name, startBeat, lengthBeats, audioState }: PlacedClip,
  { tempo = savedTempo(), ...options }: Partial<Pick<ClearSpanOptions, "tempo" | "isSlow" | "formerSpan">> = {},
) {
  const span = {
    trackId,
    startBeat,
    lengthBeats: audioState ? audioWindowLengthBeats(audioState, tempo) : lengthBeats,
  };
  return buildClearSpanOps(trackClips(trackId), span, {
    ...options,
    tempo,
    normalize: inActiveMeter,
    createClipId: () => crypto.randomUUID(),
    excludeClipId: id,
    reservedNames: [name],
  });
}
