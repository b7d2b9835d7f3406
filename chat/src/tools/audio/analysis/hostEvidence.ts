/*
 * Turns the host's analysis result into the evidence and warnings that the agent reads. Ids used
 * in the render plan are traced back to project tracks so that names can be shown, and the change
 * made by a track's effects is worked out here from the signals before and after them. Tracks and
 * buses of a mix that are too quiet are left out, and the silent tracks that the host lists get a
 * warning each. The solo warning is made apart from these findings, because it holds for one call
 * only and the findings are kept for later ones.
 */
import { type SidecarOfflineAnalysisFinding, type SidecarOfflineAnalysisResult, sanitizePlanId } from "@corvane/agent";
import {
  AUDIO_EVIDENCE_THRESHOLDS,
  type AudioEvidence,
  type AudioEvidenceWarning,
  type LevelEvidence,
  type SignalEvidence,
  type TrackDeltaEvidence,
} from "@corvane/agent-contracts";
import type { PlaybackProjectSnapshot } from "@corvane/playback/plans";

/** What was found out about a sound, without what only this call has to be told. */
export interface AudioFindings {
  readonly evidence: AudioEvidence;
  readonly warnings: readonly AudioEvidenceWarning[];
  /** Of a mix: the id of each of its tracks. */
  readonly trackIds?: readonly string[];
}

/**
 * Indexed by the host's busId, so the order matters: id 1 is read as "Chorus Return".
 */
const BUS_NAMES = ["Reverb Return", "Chorus Return", "Delay Return"] as const;
const MAX_NAME_CHARS = 100;

/** The host's measurements, in which tracks have the names that the agent knows. */
export function toAudioFindings(result: SidecarOfflineAnalysisResult, project: PlaybackProjectSnapshot): AudioFindings {
  const warnings = result.warnings.map(toWarning);
  switch (result.kind) {
    case "clip":
      return { evidence: { kind: "clip", content: result.content }, warnings };
    case "track": {
      const { preFx, postFx, postFader } = result;
      return { evidence: { kind: "track", preFx, postFx, postFader, delta: deltaOf(preFx, postFx) }, warnings };
    }
    case "mix": {
      const { master, truncated, silentTrackIds = [] } = result;
      const trackOf = tracksByPlanId(project);
      // An unknown track and one whose name is only spaces are both called "Track".
      const nameOf = (trackId: string) => trackOf(trackId)?.name.trim() || "Track";
      // Filtered once and used for both the listed tracks and trackIds, so the two lists match
      // position by position.
      const active = result.tracks.filter(isActive);
      const tracks = active.map(({ trackId, level, bands, stereo }) => ({
        name: nameOf(trackId),
        level,
        ...(bands && { bands }),
        stereo,
      }));
      const buses = result.buses.filter(isActive).map(({ busId, level }) => ({ name: BUS_NAMES[busId], level }));
      // The host's own warnings come first, then those for silent tracks. Names needn't be unique,
      // which is why the ids are handed on beside the evidence.
      return {
        evidence: { kind: "mix", master, tracks, buses, truncated },
        warnings: [...warnings, ...silentTrackIds.map((id) => silentTrackWarning(nameOf(id), trackOf(id)?.muted))],
        trackIds: active.map(({ trackId }) => trackId),
      };
    }
  }
}

function tracksByPlanId({ trackIds, tracksById }: PlaybackProjectSnapshot) {
  // Each track is entered under its project id and its sanitized plan id, so a result that uses
  // either form finds it.
  const tracks = new Map(
    trackIds.flatMap((id) => [id, sanitizePlanId(id, "track")].map((each) => [each, tracksById[id]!] as const)),
  );
  return (planId: string) => tracks.get(planId);
}

/**
 * A ratio exactly at the threshold still counts as active.
 */
const isActive = ({ level }: { readonly level: LevelEvidence }): boolean =>
  level.activityRatio.value >= AUDIO_EVIDENCE_THRESHOLDS.silenceActivityRatio;

/**
 * Codes that aren't listed are measured as a ratio.
 */
const WARNING_UNITS: Partial<Record<SidecarOfflineAnalysisFinding["code"], "samples" | "linear">> = {
  CLIPPING_DETECTED: "samples",
  DC_OFFSET_DETECTED: "linear",
};

const toWarning = ({ code, measuredValue, threshold }: SidecarOfflineAnalysisFinding): AudioEvidenceWarning => ({
  code,
  message: code.toLowerCase().replaceAll("_", " "),
  measurement: { value: measuredValue, unit: WARNING_UNITS[code] ?? "ratio", threshold },
});

/**
 * A track that couldn't be looked up has no muted state, so the default gives it the text for a
 * quiet track.
 */
const silentTrackWarning = (name: string, isMuted = false): AudioEvidenceWarning => ({
  code: "TRACK_SILENT",
  message: `Track "${name.slice(0, MAX_NAME_CHARS)}" ${
    isMuted
      ? "is muted"
      : "had notes or regions in this range but was below the activity threshold (silent or very sparse)"
  }, so it is not in tracks.`,
});

export function soloIgnoredWarning(trackNames: readonly string[]): AudioEvidenceWarning {
  const names = trackNames.map((name) => `"${name}"`).join(", ");
  // The limit is on the joined list, not on each name, so the cut can fall within a name. The
  // ellipsis shows that there was more.
  const told = names.length > MAX_NAME_CHARS ? `${names.slice(0, MAX_NAME_CHARS)}…` : names;
  return {
    code: "MIX_SOLO_IGNORED",
    message: `Solo was on for ${told} when inspection started. Solo is the user's listening state, so it was ignored and every unmuted track is in this mix.`,
  };
}

interface Measured {
  readonly value: number | null;
}

/** What the effects have changed. */
function deltaOf(before: SignalEvidence, after: SignalEvidence): TrackDeltaEvidence {
  // The change is after minus before: from -18 dB to -12 dB gives 6. A missing or null value on
  // either side gives null and not 0, which would claim that nothing had changed.
  const change = <Unit extends string>(from: Measured | undefined, to: Measured, unit: Unit) => ({
    value: from?.value == null || to.value === null ? null : to.value - from.value,
    unit,
  });
  const { level: from } = before;
  const { level: to } = after;
  return {
    level: {
      samplePeak: change(from.samplePeak, to.samplePeak, "dB"),
      truePeak: change(from.truePeak, to.truePeak, "dB"),
      rms: change(from.rms, to.rms, "dB"),
      crestFactor: change(from.crestFactor, to.crestFactor, "dB"),
      integratedLoudness: change(from.integratedLoudness, to.integratedLoudness, "LU"),
      activityRatio: { value: to.activityRatio.value - from.activityRatio.value, unit: "ratio" },
    },
    clippedSamples: { value: after.clippedSamples.value - before.clippedSamples.value, unit: "samples" },
    dcOffset: {
      left: after.dcOffset.left - before.dcOffset.left,
      right: after.dcOffset.right - before.dcOffset.right,
      unit: "linear",
    },
    frequencyBands: before.frequencyBands.map(({ id, energy }) => {
      // Bands are matched by id and not by position. One that is absent after the effects is still
      // listed, with null as its change.
      const later = after.frequencyBands.find((band) => band.id === id)?.energy ?? { value: null };
      return { id, ...change(energy, later, "dB") };
    }),
    stereo: {
      balance: change(before.stereo.balance, after.stereo.balance, "dB"),
      correlation: change(before.stereo.correlation, after.stereo.correlation, "ratio"),
      width: change(before.stereo.width, after.stereo.width, "ratio"),
    },
  };
}
