/*
 * Exercises the schema for media requests: which fields each action takes, how names are bounded,
 * and which faults are reported together. Most cases go through a record_midi call, as that action
 * has the most optional fields. Exact lists of faults also fix their order, which follows the
 * order of the checks in the schema.
 */
import { describe, expect, it } from "vitest";
import { requestMediaActionInputSchema } from "./mediaActionInput.ts";

/**
 * Upper and lower case are mixed so that matching has to ignore case.
 */
const uuid = "0B8FF7A2-1c1d-4e1f-A211-0b8ff7a20000";
const blank = "display name must be non-empty after trim";
const grid = "quantization must be a supported musical grid value";
const uuidMessage = "canonical UUID selectors are not public request_media_action inputs";

function faults(input: unknown) {
  const { error } = requestMediaActionInputSchema.safeParse(input);
  return (error?.issues ?? []).map(({ path, message }) => [path.join("."), message]);
}

/**
 * The fields are spread last, so a case can replace the default trackName.
 */
const recordMidi = (fields: object) => faults({ action: "record_midi", trackName: "Keys", ...fields });

describe("a media request", () => {
  it("passes on names as they came", () => {
    // Unlike the names of audio inspection targets, " Keys " keeps its spaces here.
    const input = { action: "record_midi", trackName: " Keys ", clipName: "Take", quantize: true, startBeat: 0 };
    expect(requestMediaActionInputSchema.parse(input)).toEqual(input);
    expect(faults({ action: "export_mix" })).toEqual([]);
  });

  it("names the field that is missing, unknown or out of bounds", () => {
    expect(faults({})).toMatchObject([["action", expect.any(String)]]);
    expect(faults({ action: "hum_to_midi", trackName: "Keys" })).toMatchObject([["action", expect.any(String)]]);
    expect(faults({ action: "import_audio" })).toMatchObject([["trackName", expect.any(String)]]);
    // An unknown key is reported on the whole call, so the path is empty and the key appears in
    // the message.
    expect(faults({ action: "export_mix", format: "wav" })).toEqual([["", expect.stringContaining("format")]]);
    expect(recordMidi({ startBeat: -1 })).toMatchObject([["startBeat", expect.any(String)]]);
  });

  it("bounds names at 256 code units", () => {
    // The emoji takes two UTF-16 code units: 128 of them make exactly 256, and 129 make 258.
    expect(recordMidi({ trackName: "😀".repeat(128) })).toEqual([]);
    expect(recordMidi({ trackName: "😀".repeat(129) })).toMatchObject([["trackName", expect.any(String)]]);
    expect(recordMidi({ trackName: "  " })).toEqual([["trackName", blank]]);
  });

  it("takes only grid steps as quantization, and names the other faults beside a wrong one", () => {
    expect(recordMidi({ quantization: 0.125 })).toEqual([]);
    expect(recordMidi({ quantization: "1/4" })).toMatchObject([["quantization", expect.any(String)]]);
    // A number off the grid does not stop the checks on the whole call, so all three faults come
    // back. A value of the wrong type, as in the case above, is reported alone.
    expect(recordMidi({ quantization: 0.75, trackName: uuid, clipName: "Take", newClipName: "New" })).toEqual([
      ["quantization", grid],
      ["trackName", uuidMessage],
      ["newClipName", "clipName and newClipName are mutually exclusive"],
    ]);
  });

  it("refuses UUIDs as names, and two ways to name a clip", () => {
    // Spaces around a UUID do not disguise it, since the check trims its own copy.
    expect(recordMidi({ trackName: ` ${uuid} `, clipName: uuid, newClipName: "New" })).toEqual([
      ["trackName", uuidMessage],
      ["clipName", uuidMessage],
      ["newClipName", "clipName and newClipName are mutually exclusive"],
    ]);
    // Near misses stay valid names: a UUID inside longer text, a version digit of 0, a variant
    // digit of C, and one hyphen too few.
    for (const name of [
      `Take ${uuid}`,
      uuid.replace("-4e", "-0e"),
      uuid.replace("-A2", "-C2"),
      uuid.replace("-", ""),
    ]) {
      expect(recordMidi({ trackName: name })).toEqual([]);
    }
  });
});
