/*
 * Checks that the result of a media action carries the receipt that fits its action and phase.
 * Imports and recordings report a mutation receipt, exports an export summary, and the two must
 * not mix. Each table row gives action, phase, extra fields and the exact faults expected, where
 * an empty list means a valid result. A last test covers phases and the details of an exported
 * file.
 */
import { expect, it } from "vitest";
import { requestMediaActionResultDataSchema } from "./mediaActionResult.ts";

const mutation = { idempotent: false, locallyApplied: true };
/**
 * The list of files is empty by default, and the valid rows below show that such a summary is
 * accepted.
 */
const summary = (kind: string, files: object[] = []) => ({
  kind,
  projectRevision: 3,
  destination: { kind: "directory", displayName: "Music" },
  files,
});

function faults(action: string, phase: string, fields: object = {}) {
  // The extra fields come last, so a row can add receipts to the common frame or replace a part of
  // it.
  const result = { tool: "request_media_action", action, requestId: "r1", phase, ...fields };
  const { error } = requestMediaActionResultDataSchema.safeParse(result);
  return (error?.issues ?? []).map(({ path, message }) => `${path.join(".")}: ${message}`);
}

// A failed export may still carry a summary for recovery, provided its kind fits the action, but a
// canceled one may not. The canceled row passes a "mix" summary to export_midi and still expects
// one fault, so the kind is not judged there. Two rows expect two messages on the same path,
// because separate rules catch the same misplaced receipt.
it.each([
  ["record_audio", "success", { mutation }, []],
  ["record_audio", "failure", { lifecycle: "committing" }, []],
  ["record_audio", "success", {}, ["mutation: successful mutation action must include a mutation receipt"]],
  [
    "record_audio",
    "canceled",
    { mutation },
    ["mutation: canceled or failed mutation action must not include a mutation receipt"],
  ],
  [
    "import_audio",
    "failure",
    { export: summary("mix") },
    [
      "export: mutation actions must not include an export summary",
      "export: export recovery summary is only valid on export actions",
    ],
  ],
  ["export_midi", "success", { export: summary("midi") }, []],
  ["export_midi", "success", {}, ["export: successful export must include a path-free export summary"]],
  [
    "export_stems",
    "success",
    { export: summary("mix") },
    ['export.kind: export.kind must be "stems" for action "export_stems"'],
  ],
  ["export_midi", "failure", { export: summary("midi") }, []],
  [
    "export_project_bundle",
    "failure",
    { export: summary("midi") },
    ['export.kind: export.kind must be "project_bundle" for action "export_project_bundle"'],
  ],
  [
    "export_midi",
    "canceled",
    { export: summary("mix") },
    ["export: canceled export must not include an export recovery summary"],
  ],
  [
    "export_mix",
    "success",
    { mutation, export: summary("mix") },
    [
      "mutation: export actions must not include a mutation receipt",
      "mutation: export and mutation receipts are mutually exclusive",
    ],
  ],
])("holds the result of %s at %s with %o to its receipts", (action, phase, fields, expected) => {
  // Compares the whole list, so an additional fault or a changed order fails as well.
  expect(faults(action, phase, fields)).toEqual(expected);
});

it("takes only terminal phases, and a cut tail only as true", () => {
  expect(faults("export_mix", "active")).toHaveLength(1);
  const file = { fileName: "mix.wav", byteLength: 1, levels: { peakDbfs: -0.1, clippedSamples: 0 } };
  expect(faults("export_mix", "success", { export: summary("mix", [{ ...file, tailWasCut: true }]) })).toEqual([]);
  // A tail that was not cut is expressed by leaving the field out, as false is refused.
  expect(faults("export_mix", "success", { export: summary("mix", [{ ...file, tailWasCut: false }]) })).toHaveLength(1);
});
