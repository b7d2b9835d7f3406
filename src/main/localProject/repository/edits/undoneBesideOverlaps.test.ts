/*
 * Checks that undo gives a clip back whole when two devices changed it without knowing of each
 * other's edit. Both devices start from one seed, edit before any sync, and then hand their work
 * to a shared service, the putting device first. They undo one after the other with a sync
 * between, and the tests compare the service's snapshot and the news each device got. Everything
 * runs once for a MIDI clip and once for an audio clip.
 */
import { buildClearSpanOps, type ClipRecord, type ProjectOperation, withoutGuardVersion } from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { testAudioClip } from "../../testing/audioClips.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testAsset, testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { bringInStep, connectDevices, type SyncedDevice } from "../../testing/syncedDevice.ts";

const verse = testClip({ id: testId(11), name: "Verse", lengthBeats: 16, ravoscript: "N: C4 @1:1 → 1" });
const asset = testAsset(1, { durationSeconds: 20 });
const sound = (seconds: number) => ({ ...testAudioClip(1).audioState!, sourceDurationSeconds: seconds });
/**
 * At tempo 120 a beat lasts half a second, so the 16 beats need 8 seconds of sound. Other lengths
 * and times must keep this ratio.
 */
const take = testAudioClip(1, { id: testId(11), name: "Take", lengthBeats: 16, asset, audioState: sound(8) });

/**
 * The first clip alone decides the kind of the only track, so the list must not be empty and must
 * not mix MIDI with audio.
 */
function connectTwo(clips: readonly ClipRecord[]) {
  const tracks = [testTrack({ trackKind: clips[0]!.asset ? "audio" : "midi" })];
  const seed = testSnapshot({ tracks, clips }, { tempo: 120 });
  const { service, devices } = connectDevices([openTestStore(), openTestStore()], seed);
  return { service, devices: devices as [SyncedDevice, SyncedDevice] };
}

describe.each([verse, take])("a clip that one person deletes while another puts something over it: $name", (clip) => {
  const { trackId } = clip;
  const content = clip.asset ? { asset: testAsset(2), audioState: sound(2) } : {};
  // Beat 40 lies well behind the end of the tested clip at 16, so the two don't overlap until an
  // edit moves this one.
  const other = { id: testId(12), trackId, name: "New", startBeat: 40, lengthBeats: 4, ...content };
  const move = (startBeat: number): ProjectOperation => {
    return { type: "clip.update", clipId: other.id, patch: { startBeat } };
  };
  const create = (startBeat: number): ProjectOperation => ({ type: "clip.create", clip: { ...other, startBeat } });

  it.each<[string, number, typeof move, boolean]>([
    ["was recorded in its middle", 4, create, false],
    ["was recorded over its end", 14, create, false],
    ["was moved over its front", 0, move, true],
  ])("comes back whole once both are undone: it %s", (_, startBeat, put, isThere) => {
    const { service, devices } = connectTwo(isThere ? [clip, testClip(other)] : [clip]);
    const [putting, deleting] = devices;
    // The tested clip covers beats 0 to 16: a span from 4 to 8 lies inside it, 14 to 18 runs over
    // its end, and 0 to 4 takes its front.
    const span = { trackId, startBeat, lengthBeats: 4 };
    const room = buildClearSpanOps([clip], span, { tempo: 120, normalize: String, createClipId: () => testId(13) });
    // Making room and putting the clip there form one edit, so that a single undo takes both back.
    putting.edit([...room.map(withoutGuardVersion), put(startBeat)], "latest");
    deleting.edit([{ type: "clip.delete", clipId: clip.id }], "latest");
    bringInStep([putting]);
    bringInStep(devices);
    for (const device of devices) {
      device.takeBack("undo");
      bringInStep(devices);
    }
    const { id, lengthBeats, contentOffsetBeats, audioState } = clip;
    // Only the clip that was put is left out. A leftover piece, such as one with id 13, would make
    // the list too long and fail the match.
    const back = service.snapshot.clips.filter((each) => each.id !== other.id);
    expect(back).toMatchObject([
      { id, startBeat: 0, lengthBeats, contentOffsetBeats, ...(audioState && { audioState }) },
    ]);
  });

  it.each([8, 14])(
    "is whole once both are undone when it was trimmed to %s instead, and the trim doesn't go unsaid",
    (beat) => {
      const { id, name, lengthBeats } = clip;
      const { service, devices } = connectTwo([clip]);
      const [putting, trimming] = devices;
      // The sound is shortened along with the beats: an end at 12 leaves 6 seconds.
      const trim = (end: number): ProjectOperation => {
        return {
          type: "clip.update",
          clipId: id,
          patch: { lengthBeats: end, ...(clip.asset && { audioState: sound(end / 2) }) },
        };
      };
      putting.edit([trim(12), create(12)], "latest");
      trimming.edit([trim(beat)], "latest");
      bringInStep([putting]);
      bringInStep(devices);
      putting.takeBack("undo");
      bringInStep(devices);
      // The putting device had cut at 12. A cut at 8 goes further and stays when that one is
      // undone, with no news. A cut at 14 gives way: the clip returns to 16 beats, and the
      // trimming device is told of its lost end.
      const isBack = beat > 12;
      expect(service.snapshot.clips).toMatchObject([{ id, lengthBeats: isBack ? lengthBeats : beat }]);
      expect(trimming.news.flatMap(({ lostEnds = [] }) => lostEnds)).toEqual(isBack ? [{ id, name }] : []);
      trimming.takeBack("undo");
      bringInStep(devices);
      expect(service.snapshot.clips).toMatchObject([{ id, lengthBeats }]);
      expect(putting.news.flatMap(({ lostEnds = [] }) => lostEnds)).toEqual([]);
    },
  );

  it("says what has become of a trimmed front only once it is back", () => {
    const { id, name, lengthBeats } = clip;
    const { service, devices } = connectTwo([clip]);
    const [putting, trimming] = devices;
    const trim = (startBeat: number): ProjectOperation => {
      // Cutting the front at 4 leaves 12 beats, which is 6 seconds of sound starting 2 seconds
      // into the source. MIDI says the same with an offset in beats.
      const audioState = { ...sound((lengthBeats - startBeat) / 2), sourceStartSeconds: startBeat / 2 };
      const content = clip.asset ? { audioState } : { contentOffsetBeats: startBeat };
      return {
        type: "clip.update",
        clipId: id,
        patch: { startBeat, lengthBeats: lengthBeats - startBeat, ...content },
      };
    };
    putting.edit([trim(4), create(0)], "latest");
    trimming.edit([trim(2)], "latest");
    bringInStep([putting]);
    bringInStep(devices);
    // While the other clip still covers the front, the trimming device hears of no dropped
    // operation. The news comes with the undo, which brings the clip back to beat 0 in spite of
    // the cut at 2.
    expect(trimming.news.flatMap(({ droppedOperations = [] }) => droppedOperations)).toEqual([]);
    putting.takeBack("undo");
    bringInStep(devices);
    expect(service.snapshot.clips).toMatchObject([{ id, startBeat: 0, lengthBeats }]);
    expect(trimming.news.flatMap(({ lostEnds = [] }) => lostEnds)).toEqual([{ id, name }]);
  });
});
