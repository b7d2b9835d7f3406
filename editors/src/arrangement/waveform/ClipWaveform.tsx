/*
 * Draws the part of a sound's outline that a clip shows, as a single SVG path. The peaks are
 * looked up by the content hash, shownPeaks cuts them to the clip's part, and waveformPath turns
 * that into a path in device pixels. The cut and the path are memoized apart, so a change of size
 * alone doesn't cut the peaks again.
 */
import type { VisibleAudioWindow } from "@corvane/page/appState";
import { secondsToAudioBeats } from "@corvane/project-ops";
import { useMemo } from "react";
import { waveformPath } from "./drawWaveform.ts";
import type { PeakCacheEntry } from "./peakCache.ts";
import { EMPTY_PEAKS, type Peaks, peakColumnCount, reversePeaks, slicePeaksForRange } from "./peaks.ts";
import { usePeakCacheEntry } from "./usePeakCacheEntry.ts";
import { WaveformFrame } from "./WaveformView.tsx";

type WaveformRegion = Pick<VisibleAudioWindow, "startSeconds" | "durationSeconds" | "reversed">;

interface ClipWaveformProps {
  readonly contentHash: string;
  readonly durationSeconds: number | null | undefined;
  readonly tempoBpm: number;
  /** What of the clip's content is shown. It counts only without a region. */
  readonly viewportStartBeats: number;
  readonly viewportLengthBeats: number;
  /** What of the sound the clip plays. */
  readonly region: WaveformRegion | null;
  readonly visualWidth: number;
  readonly visualHeight: number;
  readonly color: string;
}

/**
 * Keeps a sound's length above 0 when its duration is 0 or unknown.
 */
const SHORTEST_ASSET_BEATS = 1 / 128;

export function ClipWaveform(props: ClipWaveformProps) {
  const { contentHash, tempoBpm, viewportStartBeats, viewportLengthBeats, region, visualWidth, visualHeight, color } =
    props;
  const { entry, status } = usePeakCacheEntry(contentHash);
  // Taken apart into plain values for the memo below: a new region object with the same numbers
  // doesn't cut the peaks again.
  const { startSeconds, durationSeconds, reversed } = region ?? {};
  const peaks = useMemo(
    () =>
      shownPeaks(entry, {
        durationSeconds: props.durationSeconds,
        tempoBpm,
        viewportStartBeats,
        viewportLengthBeats,
        region:
          startSeconds === undefined || durationSeconds === undefined
            ? null
            : { startSeconds, durationSeconds, reversed: reversed ?? false },
      }),
    [
      entry,
      props.durationSeconds,
      tempoBpm,
      startSeconds,
      durationSeconds,
      reversed,
      viewportStartBeats,
      viewportLengthBeats,
    ],
  );
  // One column for each pixel of the screen.
  const ratio = globalThis.devicePixelRatio || 1;
  // At a ratio of 1.5, a visualWidth of 100.4 gives 150.6 and so 151 columns. A side that rounds
  // to 0 becomes 1.
  const [width, height] = [visualWidth * ratio, visualHeight * ratio].map((side) => Math.max(1, Math.round(side))) as [
    number,
    number,
  ];
  const path = useMemo(
    () => (peakColumnCount(peaks) > 0 ? waveformPath(peaks, width, height) : undefined),
    [peaks, width, height],
  );
  return (
    <WaveformFrame status={status} color={color}>
      {/* No canvas: each would be a layer of the screen's own, and there are hundreds of clips. */}
      <svg
        className="waveform-canvas"
        viewBox={`0 0 ${width} ${height}`}
        preserveAspectRatio="none"
        style={{ fill: color }}
        aria-hidden="true"
      >
        <path d={path} />
      </svg>
    </WaveformFrame>
  );
}

type ShownSound = Pick<
  ClipWaveformProps,
  "durationSeconds" | "tempoBpm" | "viewportStartBeats" | "viewportLengthBeats" | "region"
>;

/** The part of a sound's outline that a clip shows. */
export function shownPeaks(entry: PeakCacheEntry | null | undefined, shown: ShownSound): Peaks {
  if (!entry || peakColumnCount(entry) === 0) return EMPTY_PEAKS;
  const { tempoBpm, viewportStartBeats, viewportLengthBeats, region } = shown;
  // The duration in the entry goes before the one from the props, which only fills in for it.
  const duration = entry.durationSeconds ?? shown.durationSeconds ?? 0;
  if (!region) {
    const assetBeats = Math.max(SHORTEST_ASSET_BEATS, secondsToAudioBeats(duration, tempoBpm));
    // Length and range are both in beats here, while a region's are both in seconds. The two units
    // must not be mixed in one call.
    return slicePeaksForRange(entry, assetBeats, viewportStartBeats, viewportLengthBeats);
  }
  const played = slicePeaksForRange(entry, duration, region.startSeconds, region.durationSeconds);
  // Turned round only after the cut, since the region counts from the start of the sound as it was
  // recorded. For seconds 2 to 5 of a 10 second sound, turning it first would show seconds 5 to 8
  // instead.
  return region.reversed ? reversePeaks(played) : played;
}
