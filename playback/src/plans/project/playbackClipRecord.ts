/*
 * Turns a stored clip into the frozen record that playback reads, remembered by clip and, for
 * recordings, by tempo.
 */
import { resolveAudioClipTiming } from "@corvane/page/appState";
import { audioClipWindow } from "@corvane/page/project/read";
import type { ClipRecord } from "@corvane/project-ops";
import { deepFreeze } from "@corvane/sound-catalog";
import type { PlaybackAssetRegion, PlaybackClipRecord } from "../playbackProjectSnapshot.ts";
import { rememberPerOwner } from "../rememberPerOwner.ts";

/** Notes are in beats: with another tempo, their clips stay the same. */
export const playbackClipRecord = (clip: ClipRecord, tempoBpm: number): PlaybackClipRecord =>
  clipRecord(clip, clip.asset ? tempoBpm : null);

const clipRecord = rememberPerOwner((clip: ClipRecord, tempoBpm: number | null): PlaybackClipRecord => {
  const { id, name, trackId, startBeat, lengthBeats, contentOffsetBeats, ravoscript, asset, audioState } = clip;
  // The asset and the audio state are copied because the freeze reaches into them, and the
  // project's own must stay as they are. A blank name gives way to the id.
  return deepFreeze({
    clipId: id,
    name: name.trim() || id,
    trackId,
    startBeat,
    lengthBeats,
    contentOffsetBeats,
    ravoscript: ravoscript ?? null,
    asset: asset?.assetId && asset.contentHash ? { ...asset } : null,
    audioState: audioState ? structuredClone(audioState) : null,
    assetRegion: tempoBpm === null ? null : assetRegionOf(clip, tempoBpm),
  });
});

function assetRegionOf(clip: ClipRecord, tempoBpm: number): PlaybackAssetRegion | null {
  const window = audioClipWindow(clip, tempoBpm);
  // Without a sample rate there is no way to count frames.
  if (!window?.asset.assetId || !window.asset.contentHash || !window.asset.sampleRate) return null;
  const { assetId, contentHash, sampleRate } = window.asset;
  // At 44,100 Hz and 120 bpm, an offset of 2 beats and a length of 4 give frames 44,100 to
  // 132,300.
  const { startFrame, endFrame } = resolveAudioClipTiming(window);
  return { assetId, contentHash, sampleRate, sourceStartFrame: startFrame, sourceEndFrame: endFrame };
}
