/*
 * Checks which combinations of fields a MIDI mutation result may have. One valid fresh result is
 * the base; the other valid shapes are derived from it by removing and adding fields, and each
 * refused case then breaks one of them on purpose.
 */
import { expect, it } from "vitest";
import { midiMutationResultDataSchema } from "./midiMutationResult.ts";

const names = { trackName: "", clipName: "", trackNames: [], clipNames: [], clipSelectors: [], musicalSummary: "" };
/**
 * Committed, with a token to go on with; both revisions must be the same number.
 */
const fresh = {
  ...names,
  tool: "transform_midi",
  idempotent: false,
  locallyApplied: true,
  baseSnapshot: "token",
  version: 4,
  projectRevision: 7,
  resultingRevision: 7,
};
/**
 * Committed as well, but the clip must be inspected again, so the token and the version are gone
 * while the revisions stay.
 */
const { baseSnapshot: _token, version: _version, ...reinspect } = { ...fresh, reinspectRequired: true };
/**
 * Not valid by itself: a base for the queued shape and for cases that lack revisions.
 */
const { projectRevision: _project, resultingRevision: _resulting, ...unrevised } = reinspect;
/**
 * Nothing is committed yet, so it has no revisions and isn't locally applied, but it keeps
 * `reinspectRequired`.
 */
const queued = { ...unrevised, queued: true, locallyApplied: false };

const sourceDiff = {
  beforeLength: 1,
  afterLength: 1,
  removedChars: 1,
  addedChars: 1,
  changeStart: 0,
  previewBefore: "",
  previewAfter: "",
};

it("accepts the three shapes of a result", () => {
  // Comparing the parsed value with the input also catches a field that parsing drops. An explicit
  // `queued: false` counts as not queued.
  for (const result of [fresh, { ...fresh, sourceDiff, queued: false }, reinspect, queued]) {
    expect(midiMutationResultDataSchema.parse(result)).toEqual(result);
  }
});

// Each case lists all of its issues, since the schema reports every broken rule and not just the
// first.
it.each<[string, object, [field: string, message: string][]]>([
  [
    "a queued result that claims a committed state",
    { ...fresh, sourceDiff, queued: true },
    [
      ["reinspectRequired", "queued results must set reinspectRequired=true"],
      ["locallyApplied", "queued results must set locallyApplied=false"],
      ["baseSnapshot", "queued results must not claim a baseSnapshot"],
      ["sourceDiff", "queued results must not claim a sourceDiff"],
      ["version", "queued results must not claim a committed clip version"],
      ["projectRevision", "queued results must not claim projectRevision"],
      ["resultingRevision", "queued results must not claim resultingRevision"],
    ],
  ],
  [
    "a committed result to inspect again, with a token and without revisions",
    { ...unrevised, baseSnapshot: "token", locallyApplied: false },
    [
      ["baseSnapshot", "baseSnapshot must be omitted when reinspectRequired is true"],
      ["projectRevision", "projectRevision is required on committed reinspect MIDI results"],
      ["resultingRevision", "resultingRevision is required on committed reinspect MIDI results"],
      ["locallyApplied", "committed reinspect results require locallyApplied=true"],
    ],
  ],
  [
    "a committed result to inspect again, with two revisions",
    { ...reinspect, resultingRevision: 8 },
    [["projectRevision", "projectRevision must equal resultingRevision on committed reinspect results"]],
  ],
  [
    "a fresh result without anything to go on with",
    { ...unrevised, reinspectRequired: false, locallyApplied: false },
    [
      ["baseSnapshot", "baseSnapshot is required on fresh committed MIDI results"],
      ["projectRevision", "projectRevision is required on fresh committed MIDI results"],
      ["resultingRevision", "resultingRevision is required on fresh committed MIDI results"],
      ["version", "version is required on fresh committed MIDI results"],
      ["locallyApplied", "fresh committed results must set locallyApplied=true"],
    ],
  ],
  [
    "a fresh result with two revisions",
    { ...fresh, resultingRevision: 8 },
    [["projectRevision", "projectRevision must equal resultingRevision on fresh committed MIDI results"]],
  ],
])("refuses %s", (_, result, issues) => {
  // If the result were accepted, there would be no error and `found` would be undefined, which
  // fails the comparison.
  const found = midiMutationResultDataSchema.safeParse(result).error?.issues;
  // The arrays are compared in order, so reordering the schema's checks breaks these cases even
  // when the messages stay the same.
  expect(found?.map(({ path, message }) => [path.join("."), message])).toEqual(issues);
});
