/*
 * Gives the agent a digest of the whole project: settings, loop, grid, arrangement, master level,
 * focus and recording state. One snapshot feeds it all, and small helpers each turn a part of it
 * into a field or `undefined`, which drops the field. Helpers that are handed the shared collector
 * also report there what the snapshot lacks, so the collector has to be read after they have run.
 */
import { inspectProjectInputSchema, STUDIO_CAPABILITY_CLASSIFICATIONS } from "@corvane/agent-contracts";
import { normalizeEngineTimingBeats, parseMeterInfo } from "@corvane/midi-shared";
import { type AgentProjectSnapshot, listProjectClips, listProjectTrackIds } from "@corvane/page/project/read";
import { clampMasterVolumeDb } from "@corvane/project-ops";
import { pickDefined } from "@corvane/sound-catalog";
import type { z } from "zod";
import { defineClientTool } from "../clientTool.ts";
import { sortToolWarnings, successToolResult } from "../results/inspectResult.ts";
import { inspectToolResults } from "../results/resultFamilies.ts";
import type { ToolResultEnvelope } from "../results/toolResultEnvelope.ts";
import { viewOf } from "../toolProjectState.ts";
import {
  adaptInspectToolRun,
  beginInspectTool,
  type InspectToolContext,
  incompleteProjectResult,
} from "./inspectCall.ts";
import { collectOmissions } from "./omissions.ts";

export const inspectProjectToolEntry = defineClientTool({
  tool: "inspect_project",
  run: adaptInspectToolRun(inspectProjectInputSchema, runInspectProject),
  results: inspectToolResults,
});

export function runInspectProject(
  { includeCapabilities }: z.infer<typeof inspectProjectInputSchema>,
  context: InspectToolContext,
): ToolResultEnvelope {
  const { workingGeneration: projectRevision, envelopeBase } = beginInspectTool(context, "inspect.project");
  const snapshot = context.port.getSnapshot();
  // Without a track list the counts below would describe a project that isn't loaded, so the
  // answer ends here.
  if (!hasTrackList(snapshot)) return incompleteProjectResult(envelopeBase);

  // The collector starts with the snapshot's own warnings, so they go out together with those
  // found here.
  const missing = collectOmissions(snapshot.snapshotWarnings);
  // Properties are evaluated from top to bottom, so `missing.fields()` stands last, after the
  // helpers have reported their gaps. `focus` is there in any case, with null for what isn't
  // selected.
  const data = {
    projectRevision,
    projectId: snapshot.projectId,
    ...pickDefined({
      projectName: snapshot.projectName || undefined,
      description: snapshot.description || undefined,
      tags: snapshot.tags?.length ? snapshot.tags : undefined,
      settings: settingsOf(snapshot),
      loop: loopOf(snapshot, missing),
      grid: gridOf(snapshot, missing),
      arrangement: arrangementOf(snapshot),
      masterOutput: masterOutputOf(snapshot, missing),
    }),
    focus: { trackId: snapshot.trackId || null, clipId: snapshot.activeClipId || null },
    ...pickDefined({ recordMonitor: recordMonitorOf(snapshot, missing) }),
    sync: { projectRevision },
    ...(includeCapabilities && { capabilities: INSPECT_CAPABILITY_CATALOGUE }),
    ...missing.fields(),
  };
  return successToolResult(data, envelopeBase, { warnings: sortToolWarnings(missing.warnings) });
}

/**
 * A project with an empty track list passes, since `has` asks for the entry and not for its
 * length.
 */
export const hasTrackList = ({ projectId, lists }: AgentProjectSnapshot): boolean =>
  Boolean(projectId) && lists.tracksByProject.has(projectId);

/** What the studio can do; the notes are for whoever builds it. */
export const INSPECT_CAPABILITY_CATALOGUE = Object.freeze(
  STUDIO_CAPABILITY_CLASSIFICATIONS.map(({ notes, ...capability }) => Object.freeze(capability)),
);

type Missing = ReturnType<typeof collectOmissions>;

/**
 * Reports no omission: settings that aren't there are just left out, and the whole field with them
 * if none remain.
 */
function settingsOf({ activeCompositionSettings }: AgentProjectSnapshot) {
  const { tempo, selectedKey, selectedScale, timeSignature } = activeCompositionSettings ?? {};
  // Empty strings count as not set. The felt beats are told only with a time signature of the
  // project's own, whereas `arrangementOf` needs a bar length even without one.
  const settings = pickDefined({
    tempo: finite(tempo),
    key: selectedKey || undefined,
    scale: selectedScale || undefined,
    timeSignature: timeSignature || undefined,
    feltBeatsPerBar: timeSignature ? parseMeterInfo(timeSignature).feltBeatsPerBar : undefined,
  });
  return Object.keys(settings).length > 0 ? settings : undefined;
}

function loopOf({ loopStart, loopEnd, loopEnabled }: AgentProjectSnapshot, missing: Missing) {
  const loop = pickDefined({ startBeat: finite(loopStart), endBeat: finite(loopEnd), enabled: loopEnabled });
  // One missing bound is enough for the omission, but what is known is still told: a start of 0,
  // no end and a loop switched on give `startBeat: 0` and `enabled: true`. Comparing with
  // `undefined` keeps that 0 from counting as missing.
  if (loop.startBeat === undefined || loop.endBeat === undefined) {
    missing.omit(
      "loop.bounds",
      "LOOP_BOUNDS_UNAVAILABLE",
      "Loop bounds are not available on the current project snapshot.",
    );
  }
  return Object.keys(loop).length > 0 ? loop : undefined;
}

function gridOf({ quantization }: AgentProjectSnapshot, missing: Missing) {
  const grid = finite(quantization);
  // As the agent may give it to quantize notes.
  if (grid !== undefined) return { quantization: normalizeEngineTimingBeats(grid) };
  missing.omit(
    "grid.quantization",
    "GRID_UNAVAILABLE",
    "Grid quantization is not available on the current project snapshot.",
  );
  return undefined;
}

/** The song ends with its last clip; the length in the settings is only how much an empty one shows. */
function arrangementOf(snapshot: AgentProjectSnapshot) {
  const clips = listProjectClips(viewOf(snapshot));
  // Starting from 0 gives a project without clips an end of 0. The latest end counts, not the end
  // of the clip that starts last.
  const endBeat = clips.reduce((end, { startBeat, lengthBeats }) => Math.max(end, startBeat + lengthBeats), 0);
  const { absoluteUnitsPerBar } = parseMeterInfo(snapshot.activeCompositionSettings?.timeSignature);
  // With 4 units to a bar, an end at 16.02 gives 4.005 − 0.01, rounded up to 4 bars where it would
  // otherwise be 5; an end at 16.5 gives 4.115 and so 5.
  return {
    trackCount: listProjectTrackIds(viewOf(snapshot)).length,
    clipCount: clips.length,
    // The file of a loop at the end may be a few samples longer than its bars.
    compositionLengthBars: Math.ceil(endBeat / absoluteUnitsPerBar - 0.01),
  };
}

function masterOutputOf({ masterVolumeDb }: AgentProjectSnapshot, missing: Missing) {
  // Tested by type, as a level of 0 dB is a value like any other.
  if (typeof masterVolumeDb === "number") return { volumeDb: clampMasterVolumeDb(masterVolumeDb) };
  missing.omit(
    "masterOutput.volumeDb",
    "MASTER_OUTPUT_UNAVAILABLE",
    "Master output level is not available on the current project snapshot.",
  );
  return undefined;
}

function recordMonitorOf(snapshot: AgentProjectSnapshot, missing: Missing) {
  const { monitorEnabled, armedTrackIds, metronomeEnabled, countInEnabled } = snapshot;
  // The armed tracks are spread into a new array, so the result doesn't share the snapshot's
  // collection.
  const state = pickDefined({
    monitorEnabled,
    armedTrackIds: armedTrackIds && [...armedTrackIds],
    metronomeEnabled,
    countInEnabled,
  });
  // Reported by itself, even if the other states are known. When none of the four is known, the
  // omission for the whole field follows as well.
  if (metronomeEnabled === undefined) {
    missing.omit(
      "recordMonitor.metronomeEnabled",
      "METRONOME_STATE_UNAVAILABLE",
      "Metronome state is not available on the current project snapshot.",
    );
  }
  if (Object.keys(state).length > 0) return state;
  missing.omit(
    "recordMonitor",
    "RECORD_MONITOR_UNAVAILABLE",
    "Record/monitor digests are not available on the current project snapshot.",
  );
  return undefined;
}

/**
 * NaN, the infinities and `undefined` all become `undefined`, which `pickDefined` then drops; 0
 * stays.
 */
const finite = (value: number | undefined): number | undefined => (Number.isFinite(value) ? value : undefined);
