/*
 * Checks how display names are compared, numbered to stay unique, and used to find tracks and
 * clips. Comparison rests on a normalized key, while the name shown keeps its case. The uniqueness
 * checks build on that key and suggest a free name on a collision. Lookups return a result with a
 * code and a message, which unwrapNameResolution turns into an exception.
 */
import { describe, expect, it } from "vitest";
import { requireUniqueClipName } from "./clipsOnTrack.ts";
import {
  checkDisplayNameAvailable,
  firstAvailableDisplayName,
  NamesInUse,
  nextCopyDisplayName,
  normalizeDisplayName,
  requireUniqueTrackName,
  resolveClipByName,
  resolveTrackByName,
  unwrapNameResolution,
} from "./displayNames.ts";
import { testClip, testSnapshot, testTrack } from "./testing/project.ts";

/**
 * The messages for collisions, empty names and failed lookups all end with this sentence.
 */
const GUIDANCE = "Re-inspect the project and use the current unique display name.";

describe("names", () => {
  // Trimming covers the no-break space and the byte order mark, and a combining accent equals its
  // composed letter. Lower-casing doesn't turn ß into ss, and blanks inside a name count, so the
  // last two pairs differ.
  it.each([
    ["  Bass ", "BASS", true],
    ["\u00a0Bass\ufeff", "bass", true],
    ["Cafe\u0301", "Caf\u00e9", true],
    ["STRASSE", "Straße", false],
    ["Bass  Line", "Bass Line", false],
  ])("compares %j with %j", (a, b, same) => {
    expect(normalizeDisplayName(a)?.key === normalizeDisplayName(b)?.key).toBe(same);
  });

  it("keeps a name's case and composes its accents", () => {
    expect(normalizeDisplayName(" Cafe\u0301 ")).toEqual({ display: "Caf\u00e9", key: "caf\u00e9" });
    expect(normalizeDisplayName(" \t\n\u2028")).toBeUndefined();
    // Blank and non-text entries take no name. The suggestion keeps the case that was asked for,
    // though it was "Bass" that stood in the way.
    expect(firstAvailableDisplayName("bass", [" ", null, 7, "Bass"])).toBe("bass 2");
  });

  it("gives a number again that has become free", () => {
    // The third name is held twice, in different case. Deleting one holder must not free it, so
    // the answer stays "Bass 5" until the second is gone as well.
    const names = new NamesInUse(["Bass", "Bass 2", "Bass 3", "bass 3", "Bass 4"]);
    expect(firstAvailableDisplayName("Bass", names)).toBe("Bass 5");
    names.delete("BASS 3");
    expect(firstAvailableDisplayName("Bass", names)).toBe("Bass 5");
    names.delete("Bass 3");
    names.delete("Bass 4");
    // With 3 and 4 both free, the lowest is given.
    expect(firstAvailableDisplayName("Bass", names)).toBe("Bass 3");
    names.add("Bass 3");
    expect(firstAvailableDisplayName("Bass", names)).toBe("Bass 4");
    // Numbering starts at 2, so freeing "Bass 1" must not make it the next suggestion.
    names.add("Bass 1");
    names.delete("Bass 1");
    expect(firstAvailableDisplayName("Bass", names)).toBe("Bass 4");
  });

  // A copy counts on from the name without its number, while a second use adds a number to the
  // name as it stands: "Bass 2" gives "Bass 3" and "Bass 2 2". The count takes the lowest free
  // number from 2 up, so a copy of "Bass 5" is "Bass 2". Only a last number set off by a blank is
  // replaced, which leaves "12" and "Bass2" whole, and a name with a line break also keeps its
  // number.
  it.each([
    ["Bass", [], "Bass", "Bass"],
    ["Bass 2", ["Bass", "Bass 2"], "Bass 3", "Bass 2 2"],
    ["Bass 5", ["Bass 5"], "Bass 2", "Bass 5 2"],
    ["12", ["12"], "12 2", "12 2"],
    ["Bass2", ["Bass2"], "Bass2 2", "Bass2 2"],
    ["Bass 2 3", ["bass 2 3", "BASS 2 2"], "Bass 2 4", "Bass 2 3 2"],
    ["A\nB 2", ["A\nB 2"], "A\nB 2 2", "A\nB 2 2"],
  ])("numbers a copy of %j and a second %j", (name, taken, copy, available) => {
    expect(nextCopyDisplayName(name, taken)).toBe(copy);
    expect(firstAvailableDisplayName(name, taken)).toBe(available);
  });

  it("suggests a free name in the case that was asked for", () => {
    const taken = ["Drums", "Drums 2"];
    expect(checkDisplayNameAvailable("drums", taken)).toMatchObject({
      ok: false,
      code: "NAME_COLLISION",
      suggestion: "drums 3",
      message: `Display name already exists: drums. First available suggestion: drums 3. ${GUIDANCE}`,
    });
    // The blank in front is trimmed before comparing, and the suggestion adds a number instead of
    // raising the 1.
    expect(() => requireUniqueTrackName(testSnapshot(), " track 1")).toThrow(
      expect.objectContaining({ name: "ProjectOpError", code: "NAME_COLLISION", suggestion: "track 1 2" }),
    );
  });

  it("is unique among a clip's neighbours, without the clip itself", () => {
    const [clip, other] = [testClip(1), testClip(2)];
    const elsewhere = testClip(3, { trackId: testTrack(2).id });
    const snapshot = testSnapshot({ tracks: [testTrack(1), testTrack(2)], clips: [clip, other, elsewhere] });
    // Passing the clip itself leaves it out of the comparison, so a rename that changes nothing
    // but case goes through.
    expect(requireUniqueClipName(snapshot, clip.trackId, "CLIP 1", clip).display).toBe("CLIP 1");
    // Names are unique within a track, so a clip on the second track doesn't stand in the way.
    expect(requireUniqueClipName(snapshot, clip.trackId, "Clip 3").display).toBe("Clip 3");
    expect(() => requireUniqueClipName(snapshot, clip.trackId, "clip 2", clip)).toThrow("already exists: clip 2.");
    expect(() => requireUniqueClipName(snapshot, clip.trackId, "  ")).toThrow(
      expect.objectContaining({ code: "EMPTY_NAME", message: `Display name is empty after trim. ${GUIDANCE}` }),
    );
  });
});

describe("what the agent calls a track or a clip", () => {
  const bass = testTrack(1, { name: "Bass" });
  // The last two names share one key, so looking for either is ambiguous.
  const tracks = [bass, testTrack(2, { name: "Lead" }), testTrack(3, { name: "lead" })];
  const clips = [testClip(1, { name: "Verse" }), testClip(2, { name: "Hook" }), testClip(3, { name: "hook " })];

  it("is found by its name in any case", () => {
    expect(resolveTrackByName(tracks, " BASS ")).toEqual({ ok: true, entity: bass, displayName: "Bass" });
    expect(resolveClipByName(tracks, clips, { trackName: "bass", clipName: "verse" })).toMatchObject({
      ok: true,
      entity: clips[0],
    });
  });

  // The track is resolved first, so a fault in its name is reported and the clip name "x" is never
  // judged. A missing name counts as empty. Messages quote the name trimmed and composed but list
  // the existing ones as stored, hence the blank after the last "hook".
  it.each([
    [undefined, "x", "EMPTY_NAME", "Track name is empty after trim."],
    [" Keys ", "x", "UNKNOWN_NAME", "Unknown track name: Keys. There are: Bass, Lead, lead."],
    [" LEAD", "x", "AMBIGUOUS_NAME", "Ambiguous track name: LEAD. 2 tracks match after normalization."],
    ["bass", " ", "EMPTY_NAME", "Clip name is empty after trim."],
    [
      "bass",
      " Cafe\u0301",
      "UNKNOWN_NAME",
      "Unknown clip name: Caf\u00e9 on track Bass. There are: Verse, Hook, hook .",
    ],
    ["bass", "HOOK", "AMBIGUOUS_NAME", "Ambiguous clip name: HOOK on track Bass. 2 clips match after normalization."],
  ])("is refused as %j, %j with %s", (trackName, clipName, code, fault) => {
    const resolution = resolveClipByName(tracks, clips, { trackName, clipName });
    // The selector returns the names as they were given, untrimmed, with an empty string for a
    // missing one.
    const selector = { trackName: trackName ?? "", clipName };
    expect(resolution).toEqual({ ok: false, code, message: `${fault} ${GUIDANCE}`, selector });
    expect(() => unwrapNameResolution(resolution)).toThrow(expect.objectContaining({ name: "ProjectOpError", code }));
  });
});
