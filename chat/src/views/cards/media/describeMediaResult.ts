/*
 * Sums up a finished media request in two texts. The summary names the action and appends what the
 * user should know about the sound: clipped, tail cut, silent or missing. The details join what
 * was touched, such as track, clip, notes, destination and files. Both read the same data, and the
 * exported files feed both.
 */
import { publicMediaExportFileSchema } from "@corvane/agent-contracts";
import { type ExportedFile, exportFileNotice, hasClipped } from "@corvane/editors/media/export";
import { countOf, finiteNumber, listOf, presentText, recordOf } from "../resultData.ts";
import { type ToolEnvelope, toolStatusWord } from "../toolCardOutcome.ts";
import { mediaActionLabel } from "./mediaActionTexts.ts";

/** What a finished request has brought into the project, or out of it. */
export function describeMediaResult(envelope: ToolEnvelope): { readonly summary: string; readonly details: string } {
  const data = recordOf(envelope.data) ?? {};
  const { action, clipName, noteCount, asset, mutation } = data;
  const exported = recordOf(data.export);
  // Files that don't fit the schema are dropped here, so they neither count nor add a remark.
  const files = listOf(exported?.files).flatMap(readExportedFile);
  const clip = presentText(clipName);
  const notes = finiteNumber(noteCount);
  // Absent pieces are undefined or false and are filtered out at the end. Zero notes still count
  // as a piece, because only undefined is left out.
  const details = [
    action === undefined ? "Media" : mediaActionLabel(action),
    toolStatusWord(envelope.status),
    presentText(data.trackName),
    clip && `clip ${clip}`,
    notes !== undefined && countOf(notes, "note"),
    recordOf(asset) && "asset registered",
    recordOf(mutation) && "committed",
    presentText(recordOf(exported?.destination)?.displayName),
    files.length > 0 && countOf(files.length, "file"),
    exportFileNotice(files)?.detail,
  ];
  const clipped = files.some(hasClipped) ? " · clipped" : "";
  const cut = files.some(({ tailWasCut }) => tailWasCut) ? " · tail cut" : "";
  const warnings = listOf(envelope.warnings).map((each) => recordOf(each)?.code);
  // Silence can be told by a file or by a warning on the envelope; either is enough, and the
  // remark appears once.
  const silent = files.some(({ isSilent }) => isSilent) || warnings.includes("SOUND_SILENT") ? " · silent" : "";
  const missing = warnings.includes("SOUND_MISSING") ? " · sound missing" : "";
  return {
    summary: `${mediaActionLabel(action)} complete${clipped}${cut}${silent}${missing}`,
    details: details.filter(Boolean).join(" · "),
  };
}

function readExportedFile(value: unknown): ExportedFile[] {
  const { data } = publicMediaExportFileSchema.safeParse(value);
  return data ? [data] : [];
}
