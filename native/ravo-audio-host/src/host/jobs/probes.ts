/*
 * Chooses for each kind of target which meters the offline render gets as taps, and turns their
 * readings into the analysis result for that kind. The two halves of a probe share the meters
 * through a closure: `options` goes into the render, which feeds them, and `read` takes the
 * figures out afterwards. For a mix, the tracks' readings come back with the render's result
 * instead.
 */
import {
  EFFECT_BUS_IDS,
  type SidecarOfflineAnalysisFinding,
  type SidecarOfflineAnalysisResult,
  type SidecarOfflineAnalysisTarget,
} from "@corvane/agent/audioEngine";
import { AUDIO_EVIDENCE_THRESHOLDS, type LevelEvidence } from "@corvane/agent-contracts";
import type { OfflineOptions, OfflineResult } from "../../engine/offline/renderOffline.ts";
import type { PlannedTrack, PreparedPlan } from "../../engine/plan/preparePlan.ts";
import { createLevelMeter } from "../../measure/level/levelMeter.ts";
import type { MeasuredRange } from "../../measure/meter.ts";
import { createSignalMeter, type SignalReading } from "../../measure/signalMeter.ts";

/**
 * The conditional type works on each member of the union separately, so every kind of result keeps
 * its own fields. A plain `Omit` on the union would leave only those that all kinds have in
 * common.
 */
type Measurements<Result = SidecarOfflineAnalysisResult> = Result extends unknown
  ? Omit<Result, "warmupFrameCount" | "measuredFrameCount" | "tailFrameCount">
  : never;

interface Probes {
  /** For the render. */
  options: Pick<OfflineOptions, "taps" | "measuredRange">;
  /** To be called once everything has been rendered. */
  read(result: OfflineResult): Measurements;
}

/** Meters in all the places that tell of a target. */
export function probesFor(
  target: SidecarOfflineAnalysisTarget,
  plan: PreparedPlan,
  sampleRate: number,
  range: MeasuredRange,
): Probes {
  const signalMeter = () => createSignalMeter(sampleRate, range);
  switch (target.kind) {
    case "clip": {
      // The same meter stands at every track of the plan, so which tracks are measured is decided
      // by the plan that is passed in.
      const content = signalMeter();
      return {
        options: { taps: { tracks: new Map(plan.tracks.map(({ id }) => [id, { preFx: content }])) } },
        read() {
          const reading = content.read();
          const { kind, trackId, clipId } = target;
          return { kind, trackId, clipId, content: reading.evidence, warnings: findingsAt("content", reading) };
        },
      };
    }
    case "track": {
      // A level meter's reading is the evidence itself and has no findings, so the warnings come
      // from the two signal meters alone.
      const meters = { preFx: signalMeter(), postFx: signalMeter(), postFader: createLevelMeter(sampleRate, range) };
      return {
        options: { taps: { tracks: new Map(plan.tracks.map(({ id }) => [id, meters])) } },
        read() {
          const [preFx, postFx] = [meters.preFx.read(), meters.postFx.read()];
          return {
            kind: "track",
            trackId: target.trackId,
            preFx: preFx.evidence,
            postFx: postFx.evidence,
            postFader: meters.postFader.read(),
            warnings: [...findingsAt("preFx", preFx), ...findingsAt("postFx", postFx)],
          };
        },
      };
    }
    case "mix":
      return mixProbes(plan, sampleRate, range);
  }
}

function mixProbes(plan: PreparedPlan, sampleRate: number, range: MeasuredRange): Probes {
  const master = createSignalMeter(sampleRate, range);
  const buses = Object.values(EFFECT_BUS_IDS).map((busId) => ({ busId, meter: createLevelMeter(sampleRate, range) }));
  return {
    // The tracks are measured where they are rendered, each by a core of its own if there are as many.
    options: { taps: { master, buses: buses.map(({ meter }) => meter) }, measuredRange: range },
    read({ trackReadings }) {
      const reading = master.read();
      // The assertion relies on a reading for each track of the plan, which is why `measuredRange`
      // is passed to the render.
      const readings = plan.tracks.map((track) => ({ track, ...trackReadings.get(track.id)! }));
      return {
        kind: "mix",
        master: reading.evidence,
        tracks: readings.map(({ track, ...measured }) => ({ trackId: track.trackId, ...measured })),
        buses: buses.map(({ busId, meter }) => ({ busId, level: meter.read() })),
        truncated: false,
        silentTrackIds: readings
          .filter(({ track, level }) => playsIn(track, range) && isSilent(level))
          .map(({ track }) => track.trackId),
        warnings: findingsAt("master", reading),
      };
    },
  };
}

/**
 * Several taps can report the same finding, so each is marked with the place where it was made.
 */
function findingsAt(tap: SidecarOfflineAnalysisFinding["tap"], { findings }: SignalReading) {
  return findings.map((finding) => ({ tap, ...finding }));
}

/**
 * The ends are exclusive. For a range from 100 to 200, a note from 50 to 101 plays in it, but one
 * from 50 to 100 or from 200 on doesn't. Tracks that have nothing to play in the range are thus
 * not reported as silent.
 */
function playsIn({ notes, regions }: PlannedTrack, { startFrame, endFrame }: MeasuredRange): boolean {
  return (
    notes.starts.some((start, index) => start < endFrame && notes.ends[index] > startFrame) ||
    regions.some((region) => region.startFrame < endFrame && region.endFrame > startFrame)
  );
}

/**
 * A track whose ratio is exactly at the threshold still counts as active.
 */
function isSilent({ activityRatio }: LevelEvidence): boolean {
  return activityRatio.value < AUDIO_EVIDENCE_THRESHOLDS.silenceActivityRatio;
}
