/*
 * Tells whether the project can be exported as it is now, and what stands in the way. `read` asks
 * the port and, for sound, looks up the missing instruments; `answer` merges both into one
 * verdict. Since the reads are awaited, the project may change meanwhile, so `observed` hands over
 * the generation that the readiness belongs to.
 */
import { EXPORT_AUDIO_FORMATS } from "@corvane/agent";
import { inspectExportReadinessInputSchema } from "@corvane/agent-contracts";
import { listMissingExportInstruments } from "@corvane/editors/media";
import { collator } from "@corvane/project-ops";
import type { z } from "zod";
import { defineClientTool } from "../clientTool.ts";
import { soloedTrackNames, TRACKS_SOLOED } from "../media/export/soloedTrackNames.ts";
import { sortToolWarnings, successToolResult } from "../results/inspectResult.ts";
import { inspectToolResults } from "../results/resultFamilies.ts";
import type { ToolResultEnvelope } from "../results/toolResultEnvelope.ts";
import { inspectAfterRead } from "./inspectAfterRead.ts";
import { adaptInspectToolRun, beginInspectTool, type InspectToolContext } from "./inspectCall.ts";

export const inspectExportReadinessToolEntry = defineClientTool({
  tool: "inspect_export_readiness",
  run: adaptInspectToolRun(inspectExportReadinessInputSchema, runInspectExportReadiness),
  results: inspectToolResults,
});

export async function runInspectExportReadiness(
  { rangeStartBeat, rangeEndBeat, formatHint }: z.infer<typeof inspectExportReadinessInputSchema>,
  context: InspectToolContext,
): Promise<ToolResultEnvelope> {
  const begin = beginInspectTool(context, "inspect.exportReadiness");
  // The readiness knows all audio files by the name of the first.
  const isAudio = EXPORT_AUDIO_FORMATS.some((format) => format === formatHint?.trim().toLowerCase());
  // “ MP3 ” is asked about as "wav", whereas "ogg" goes on as written and a missing hint stays
  // undefined.
  const query = { rangeStartBeat, rangeEndBeat, formatHint: isAudio ? "wav" : formatHint };
  return inspectAfterRead(begin, context, {
    async read() {
      const readiness = await context.port.getExportReadiness(query);
      const { kind } = readiness;
      // For any other kind the instruments aren't looked up, so they cause neither blockers nor
      // warnings.
      const isSound = kind === "mix" || kind === "stems";
      return { readiness, instruments: isSound ? await listMissingExportInstruments(context.port, kind) : [] };
    },
    observed: ({ readiness }) => readiness.workingGeneration,
    // `projectId` and `kind` are taken out here so that the rest can be spread into the data
    // without them.
    answer({ readiness: { projectId, workingGeneration, kind, ...readiness }, instruments }) {
      // An instrument that is already on its way only warns; one that nobody is fetching blocks
      // the export.
      const lacking = instruments.filter(({ isAwaited }) => !isAwaited);
      const blockers = lacking.map(({ message }) => ({ code: "INSTRUMENT_NOT_DOWNLOADED", message }));
      const warnings = instruments
        .filter(({ isAwaited }) => isAwaited)
        .map(({ displayName }) => ({
          code: "INSTRUMENT_DOWNLOADING",
          message: `“${displayName}” is still being downloaded. An export waits for it, and fails if it doesn't arrive.`,
        }));
      const soloed = soloedTrackNames(context.port.getSnapshot());
      // Stems get no such warning, as it speaks of the mix alone.
      if (kind === "mix" && soloed) {
        warnings.push({
          code: TRACKS_SOLOED,
          message: `Solo is on for ${soloed}, so an exported mix holds nothing else. If the whole song is wanted, turn it off first.`,
        });
      }
      // The fields after the spread replace the port's own. If the port says ready but one
      // instrument is lacking, `ready` turns false and the blocker joins the port's list.
      // `toSorted` leaves the port's array as it was.
      const data = {
        projectRevision: workingGeneration,
        ...readiness,
        ready: readiness.ready && blockers.length === 0,
        missingAssetIds: readiness.missingAssetIds.toSorted(collator.compare),
        blockers: sortToolWarnings([...readiness.blockers, ...blockers]),
      };
      return successToolResult(data, begin.envelopeBase, { warnings: sortToolWarnings(warnings) });
    },
    tag: "inspect_export_readiness",
    failure: "Export readiness inspection failed",
  });
}
