/*
 * Checks what a clip's notes come to when two devices edit them, undo, and exchange their work
 * through one shared service. Each case seeds a project with one clip, connects two devices with
 * stores of their own, and writes whole note texts through them. An edit or undo stays on its
 * device until bringInStep runs for that device, so where that call stands decides whether the two
 * worked in turn or apart, and whose work reaches the service first. The results are read as note
 * lines from the service's snapshot or a device's working snapshot, and mostly have to be the
 * starting notes again once both have undone.
 */
import { dirname } from "node:path";
import { planMeterChangeOps } from "@corvane/agent";
import { findClip } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testClip, testId, testSnapshot } from "../../testing/projects.ts";
import { bringInStep, connectDevices, keepLocal, SyncedDevice } from "../../testing/syncedDevice.ts";
import { close } from "../openStore.ts";

const clipId = testClip().id;
const notes = (pitch: string, ...beats: number[]) => beats.map((beat) => `N: ${pitch} @1:${beat} → 1`);
const found = notes("F4", 1, 2, 3, 4);
const higher = notes("F#4", 1, 2, 3, 4);
const shorter = (...beats: number[]) => notes("F4", ...beats).map((line) => line.replace("→ 1", "→ 0.5"));
const drawn = "N: C5 @2:1 → 1";
/**
 * The note of beat 3 put one bar later, at the same beat.
 */
const moved = "N: F4 @2:3 → 1";
/**
 * The note of beat 2 both moved by half a beat and cut to half its length, so that a case can tell
 * whether the two changes are followed separately.
 */
const late = ["N: F4 @1:2.5 → 0.5"];

// After its title, a row holds what the desk writes, what the laptop writes, the notes once both
// are merged, and the notes once the desk alone has undone. In the row of the moved note, the desk
// deletes all while the laptop shifts and shortens the note of beat 2. The shifted note survives
// the merge, and the desk's undo brings back beats 1, 3 and 4 at full length and beat 2 at half
// length, beside the shifted one. The laptop's undo then has to give the four starting notes in
// each row.
it.each<[string, string[], string[], string[], string[]]>([
  ["a note that one draws", higher, [...found, drawn], [...higher, drawn], [...found, drawn]],
  ["a note that one deletes", notes("F4", 1, 2, 4), higher, notes("F#4", 1, 2, 4), higher],
  [
    "a note that one deletes and the other moves",
    notes("F4", 1, 2, 4),
    [...notes("F4", 1, 2, 4), moved],
    [...notes("F4", 1, 2, 4), moved],
    [...notes("F4", 1, 2, 4), moved],
  ],
  ["all notes that one deletes", [], higher, [], found],
  [
    "the length of a note that one deletes",
    shorter(1, 2, 3, 4),
    notes("F4", 1, 2, 4),
    shorter(1, 2, 4),
    notes("F4", 1, 2, 4),
  ],
  [
    "a note that one moves",
    [],
    [...notes("F4", 1, 3, 4), ...late],
    late,
    [...notes("F4", 1, 3, 4), ...shorter(2), ...late],
  ],
  [
    "a note that one makes shorter",
    [],
    [...notes("F4", 1, 3, 4), ...shorter(2)],
    shorter(2),
    [...notes("F4", 1, 3, 4), ...shorter(2)],
  ],
])("leads back to what was there before two worked apart in the same notes: %s", (_, ...texts) => {
  const [first, second, together, undone] = texts;
  const project = testSnapshot({ projectId: testId(90), clips: [testClip({ ravoscript: found.join("\n") })] });
  const { service, devices } = connectDevices([openTestStore(), openTestStore()], project);
  const [desk, laptop] = devices as [(typeof devices)[0], (typeof devices)[0]];
  // Splitting an empty text gives one empty string, which the filter drops so that a cleared clip
  // equals []. Sorting takes the order of lines within the clip out of the comparison.
  const notesNow = () => findClip(service.snapshot, clipId)!.ravoscript.split("\n").filter(Boolean).sort();
  // Neither device is brought in step between the two edits, so each one replaces the starting
  // text without knowing of the other's.
  for (const [device, text] of [[desk, first] as const, [laptop, second] as const])
    device.edit([{ type: "clip.content.replace", clipId, ravoscript: text.join("\n") }], "latest");
  // The desk goes first, so the laptop's edit is the one that has to be fitted onto notes that
  // have changed meanwhile.
  bringInStep([desk]);
  bringInStep(devices);
  expect(notesNow()).toEqual(together.toSorted());
  desk.takeBack("undo");
  bringInStep(devices);
  expect(notesNow()).toEqual(undone.toSorted());
  laptop.takeBack("undo");
  bringInStep(devices);
  expect(notesNow()).toEqual(found);
});

it.each([
  ["who raised them", 0],
  ["who deleted it", 1],
])(
  "returns a deleted note as the others are by now, also while another's undo is under way: first that of the one %s",
  (_, first) => {
    const project = testSnapshot({ projectId: testId(90), clips: [testClip({ ravoscript: found.join("\n") })] });
    const { service, devices } = connectDevices([openTestStore(), openTestStore()], project);
    const [desk, laptop] = devices as [(typeof devices)[0], (typeof devices)[0]];
    // Here the edits follow each other: the desk raises four notes to F#4, and the laptop, which
    // has seen that, deletes the one at beat 3. What it deleted was therefore an F#4.
    for (const [device, text] of [[desk, higher] as const, [laptop, notes("F#4", 1, 2, 4)] as const]) {
      device.edit([{ type: "clip.content.replace", clipId, ravoscript: text.join("\n") }], "latest");
      bringInStep(devices);
    }
    // Both undo before either is brought in step. The chosen device then sends first, so the
    // deleted note comes back either before or after the raise is undone. In both orders beat 3
    // must end as F4, not as the F#4 that was deleted.
    for (const device of devices) device.takeBack("undo");
    bringInStep([devices[first]!]);
    bringInStep(devices);
    expect(findClip(service.snapshot, clipId)!.ravoscript.split("\n").sort()).toEqual(found);
  },
);

it.each([
  ["who raised them", [0, 1]],
  ["who lowered them", [1, 0]],
])(
  "has the notes as at first when both undo that one has raised them and the other has lowered them by hand: first the one %s",
  (_, order) => {
    const project = testSnapshot({ projectId: testId(90), clips: [testClip({ ravoscript: found.join("\n") })] });
    const { service, devices } = connectDevices([openTestStore(), openTestStore()], project);
    // The second device writes the starting text itself, so the clip already reads as at first
    // before anyone undoes. Undoing the raise must not push the notes below F4, nor may undoing
    // the lowering leave them at F#4.
    for (const [index, text] of [higher, found].entries()) {
      devices[index]!.edit([{ type: "clip.content.replace", clipId, ravoscript: text.join("\n") }], "latest");
      bringInStep(devices);
    }
    for (const index of order) {
      devices[index]!.takeBack("undo");
      bringInStep(devices);
    }
    expect(findClip(service.snapshot, clipId)!.ravoscript.split("\n").sort()).toEqual(found);
  },
);

it.each([
  ["raised", (line: string) => line.replace("F4", "F#4")],
  ["softened", (line: string) => `${line} ~50`],
  ["moved", (line: string) => line.replace("@1:", "@2:")],
])("takes a note back with all the others that were %s while it was deleted, and none that is new", (_, change) => {
  const project = testSnapshot({ projectId: testId(90), clips: [testClip({ ravoscript: found.join("\n") })] });
  const { service, devices } = connectDevices([openTestStore(), openTestStore()], project);
  const [desk, laptop] = devices as [(typeof devices)[0], (typeof devices)[0]];
  const notesNow = () => findClip(service.snapshot, clipId)!.ravoscript.split("\n").sort();
  // Brings both devices in step after each write, so in this case nobody works apart. The undo
  // helper below does the same.
  const write = (device: typeof desk, lines: readonly string[]) => {
    device.edit([{ type: "clip.content.replace", clipId, ravoscript: lines.join("\n") }], "latest");
    bringInStep(devices);
  };
  const undo = (device: typeof desk) => {
    device.takeBack("undo");
    bringInStep(devices);
  };
  write(laptop, notes("F4", 1, 2, 4));
  write(desk, notes("F4", 1, 2, 4).map(change));
  undo(laptop);
  expect(notesNow()).toEqual(found.map(change));
  write(laptop, [...notesNow(), drawn]);
  write(laptop, found.map(change));
  undo(laptop);
  undo(desk);
  expect(notesNow()).toEqual([drawn, ...found]);
});

// The numbers are the devices in the order they undo: 0 is the desk, with one edit, and 1 the
// laptop, with two key presses. Hence each row has one 0 and two 1s.
it.each<[string, string[], (0 | 1)[]]>([
  ["rewrites them, and undoes first", ["C4", "D4", "E4", "F4"], [0, 1, 1]],
  ["rewrites them, and undoes last", ["C4", "D4", "E4", "F4"], [1, 1, 0]],
  ["deletes some, and undoes first", ["B3"], [0, 1, 1]],
])(
  "undoes quick key presses one by one when another person has worked on the notes apart: who %s",
  (_, hers, order) => {
    const low = notes("B3", 1, 2, 3);
    const project = testSnapshot({ projectId: testId(90), clips: [testClip({ ravoscript: low.join("\n") })] });
    const { service, devices } = connectDevices([openTestStore(), openTestStore()], project);
    const [desk, laptop] = devices as [SyncedDevice, SyncedDevice];
    const writing = (lines: readonly string[]) =>
      [{ type: "clip.update", clipId, patch: { ravoscript: lines.join("\n") } }] as const;
    // Writes one note per pitch at successive beats, with ~90 at the end of the line. Four pitches
    // thus replace the three low notes with four others, and the single B3 keeps beat 1 and drops
    // beats 2 and 3.
    desk.edit(writing(hers.map((pitch, index) => `${notes(pitch, index + 1)} ~90`)), "latest");
    // Both presses carry the same key, yet each has to remain a step of its own for undo. They
    // happen before any exchange, so they are apart from the desk's edit.
    for (const pitch of ["C4", "C#4"]) laptop.goOnWith(writing(notes(pitch, 1, 2, 3)), `clip:${clipId}`);
    bringInStep(devices);
    const textNow = () => findClip(service.snapshot, clipId)!.ravoscript;
    for (const index of order) {
      const before = textNow();
      // takeBack returns how many steps it skipped. The text may stay the same exactly when that
      // count is above zero, so a step that does nothing has to be reported, and one that is
      // reported as skipped must not change the notes.
      const skipped = devices[index]!.takeBack("undo");
      bringInStep(devices);
      expect(textNow() === before).toBe(skipped > 0);
    }
    expect(textNow().split("\n").sort()).toEqual(low);
  },
);

it("leaves notes as high as they are when one undoes the key presses with which both have raised them apart", () => {
  const low = notes("B3", 1, 2, 3);
  const project = testSnapshot({ projectId: testId(90), clips: [testClip({ ravoscript: low.join("\n") })] });
  const { service, devices } = connectDevices([openTestStore(), openTestStore()], project);
  const high = notes("C#4", 1, 2, 3);
  const presses = [notes("C4", 1, 2, 3), high];
  // The desk presses twice, to C4 and C#4. The laptop makes the same two presses and then draws a
  // C5 as a third step.
  for (const [index, texts] of [presses, [...presses, [...high, drawn]]].entries()) {
    for (const text of texts) {
      const patch = { ravoscript: text.join("\n") };
      devices[index]!.goOnWith([{ type: "clip.update", clipId, patch }], `clip:${clipId}`);
    }
  }
  bringInStep(devices);
  // The laptop undoes its three steps first. The first removes the C5, and the other two leave the
  // notes at C#4 because the desk has raised them as well. The desk's two undos then lead down
  // through C4 to B3.
  const reached = [1, 1, 1, 0, 0].map((index) => {
    devices[index]!.takeBack("undo");
    bringInStep(devices);
    return findClip(service.snapshot, clipId)!.ravoscript.split("\n");
  });
  expect(reached).toEqual([high, high, high, notes("C4", 1, 2, 3), low]);
});

// A row gives the pitches each device presses in turn and then the order of undos, with one undo
// per press. In the second row device 0 presses three times and undoes three times before device 1
// takes back its single press.
it.each([
  [
    "both have raised and lowered notes again",
    [
      ["C4", "B3"],
      ["C4", "B3"],
    ],
    [0, 0, 1, 1],
  ],
  ["one has, and the other has raised them", [["C4", "B3", "C4"], ["C4"]], [0, 0, 0, 1]],
])("leads back to what was there when %s apart, by quick key presses", (_, presses, order) => {
  const low = notes("B3", 1, 2, 3).join("\n");
  const project = testSnapshot({ projectId: testId(90), clips: [testClip({ ravoscript: low })] });
  const { service, devices } = connectDevices([openTestStore(), openTestStore()], project);
  for (const [index, pitches] of presses.entries()) {
    for (const pitch of pitches) {
      const patch = { ravoscript: notes(pitch, 1, 2, 3).join("\n") };
      devices[index]!.goOnWith([{ type: "clip.update", clipId, patch }], `clip:${clipId}`);
    }
  }
  bringInStep(devices);
  for (const index of order) {
    devices[index]!.takeBack("undo");
    bringInStep(devices);
  }
  // The whole text is compared without sorting, so the lines must also be back in their first
  // order.
  expect(findClip(service.snapshot, clipId)!.ravoscript).toBe(low);
});

type Change = (lines: readonly string[]) => readonly string[];
/**
 * F#4 has to be replaced before F4. The other way round, an F4 would become F#4 and then G4 in the
 * same pass, two steps instead of one.
 */
const raise: Change = (lines) => lines.map((line) => line.replace("F#4", "G4").replace("F4", "F#4"));
/**
 * The pattern takes all that follows the arrow as the length, and the division turns that text
 * into a number: "→ 1" becomes "→ 0.5". A line with anything after its length would give NaN, so
 * this suits plain notes only.
 */
const halve: Change = (lines) => lines.map((line) => line.replace(/→ (.+)/, (_, beats) => `→ ${beats / 2}`));
/**
 * Doubles the length of the last line and needs at least one line to work on.
 */
const stretchLast: Change = (lines) => [
  ...lines.slice(0, -1),
  lines.at(-1)!.replace(/→ (.+)/, (_, beats) => `→ ${2 * beats}`),
];

it.each<[string, Change, Change]>([
  ["both raise all notes", raise, raise],
  ["one raises all notes, the other deletes them", raise, () => []],
  ["one halves all lengths, the other stretches a note", halve, stretchLast],
])("leads back to what was there once two have undone, in whichever order or at once: %s", (_, ...changes) => {
  // Each inner list holds devices that undo before the next exchange. [[0], [1]] exchanges between
  // the two undos, while [[0, 1]] lets both undo at once.
  const orders = [[[0], [1]], [[1], [0]], [[0, 1]]];
  // The three orders run twice. In rounds 0 to 2 the devices are brought in step after each edit,
  // and in rounds 3 to 5 only after both.
  for (const [index, order] of [...orders, ...orders].entries()) {
    const project = testSnapshot({ projectId: testId(90), clips: [testClip({ ravoscript: found.join("\n") })] });
    const { service, devices } = connectDevices([openTestStore(), openTestStore()], project);
    for (const [place, device] of devices.entries()) {
      // Each change starts from what its own device shows. When both raise in turn, the second
      // device finds F#4 and writes G4; when they work apart, both write F#4.
      const notes = findClip(device.state.workingSnapshot, clipId)!.ravoscript.split("\n");
      device.edit([{ type: "clip.content.replace", clipId, ravoscript: changes[place]!(notes).join("\n") }], "latest");
      if (index < orders.length) bringInStep(devices);
    }
    bringInStep(devices);
    for (const together of order) {
      for (const place of together) devices[place]!.takeBack("undo");
      bringInStep(devices);
    }
    expect(findClip(service.snapshot, clipId)!.ravoscript.split("\n")).toEqual(found);
  }
});

it("takes back what was undone and done again before any of it was sent, also where others have deleted it", () => {
  const project = testSnapshot({ projectId: testId(90), clips: [testClip({ ravoscript: found.join("\n") })] });
  const { service, devices } = connectDevices([openTestStore(), openTestStore()], project);
  const [desk, laptop] = devices as [(typeof devices)[0], (typeof devices)[0]];
  // The desk turns beat 2 into a G4, and the laptop, having received that, deletes the note.
  for (const [device, lines] of [
    [desk, [...notes("F4", 1), ...notes("G4", 2), ...notes("F4", 3, 4)]] as const,
    [laptop, notes("F4", 1, 3, 4)] as const,
  ]) {
    device.edit([{ type: "clip.content.replace", clipId, ravoscript: lines.join("\n") }], "latest");
    bringInStep(devices);
  }
  // Undo and redo follow each other with no exchange between, so they cancel out before the
  // service hears of either. The desk's later undo must still find its original edit, although the
  // note it changed is deleted by then.
  desk.takeBack("undo");
  desk.takeBack("redo");
  bringInStep(devices);
  for (const device of [desk, laptop]) {
    device.takeBack("undo");
    bringInStep(devices);
  }
  expect(findClip(service.snapshot, clipId)!.ravoscript.split("\n")).toEqual(found);
});

it("leaves a clip empty that another person has cleared when an earlier note is undone", () => {
  const { devices, write } = connectTwo([]);
  write(0, notes("C4", 1));
  write(0, [...notes("C4", 1), ...notes("E4", 2)]);
  write(1, [...notes("C4", 1), ...notes("E4", 2), ...notes("G4", 3)]);
  write(1, []);
  // Takes back the drawing of the E4, the desk's latest step. Neither the C4 nor the G4 may return
  // with it, since the other device has cleared both.
  devices[0]!.takeBack("undo");
  bringInStep(devices);
  expect(findClip(devices[0]!.state.workingSnapshot, clipId)!.ravoscript).toBe("");
});

it("keeps the place of a note that another person has drawn since the meter was changed, when that is undone", () => {
  const { devices, write } = connectTwo(found);
  write(1, [...found, drawn]);
  devices[0]!.changeMeter("3/4");
  bringInStep(devices);
  write(1, [...found.slice(0, 3), "N: F4 @2:1 → 1", "N: C5 @2:2 → 1", "N: G4 @5:2 → 1"]);
  devices[0]!.takeBack("undo");
  bringInStep(devices);
  const text = findClip(devices[0]!.state.workingSnapshot, clipId)!.ravoscript;
  expect(text.split("\n")).toEqual([...found, drawn, "N: G4 @4:2 → 1"]);
});

it.each<[string, (desk: SyncedDevice) => void]>([
  ["undo", (desk) => desk.takeBack("undo")],
  ["undo of the agent's turn", (desk) => desk.revert(0, "guarded")],
])(
  "returns a deleted note as the others are by now, also where the studio was closed before the %s was sent",
  (_, undo) => {
    const project = testSnapshot({ projectId: testId(90), clips: [testClip({ ravoscript: found.join("\n") })] });
    const store = openTestStore();
    const { service, devices } = connectDevices([store, openTestStore()], project);
    const [desk, laptop] = devices as [SyncedDevice, SyncedDevice];
    const write = (device: SyncedDevice, text: readonly string[]) =>
      device.edit([{ type: "clip.content.replace", clipId, ravoscript: text.join("\n") }], "latest");
    write(desk, notes("F4", 1, 2, 4));
    bringInStep(devices);
    // The undo stays on the desk while the laptop raises the remaining notes and sends that.
    undo(desk);
    write(laptop, notes("F#4", 1, 2, 4));
    bringInStep([laptop]);
    close(store);
    // The new device gets nothing from the old one but the folder of its database file, so the
    // unsent undo has to come from what was stored. Beat 3 must then return as F#4, like the
    // others.
    bringInStep([new SyncedDevice("desk again", openTestStore(dirname(store.db.name)), service)]);
    expect(findClip(service.snapshot, clipId)!.ravoscript.split("\n").sort()).toEqual(higher);
  },
);

function connectTwo(lines: readonly string[]) {
  const project = testSnapshot({ projectId: testId(90), clips: [testClip({ ravoscript: lines.join("\n") })] });
  const { devices } = connectDevices([openTestStore(), openTestStore()], project);
  const write = (who: number, text: readonly string[]) => {
    devices[who]!.edit([{ type: "clip.content.replace", clipId, ravoscript: text.join("\n") }], "latest");
    bringInStep(devices);
  };
  return { devices, write };
}

it.each<["latest" | undefined, string[], string]>([
  ["latest", found, "of an import"],
  ["latest", [], "of an import, where there were no notes before"],
  [undefined, found, "of the agent, which the user insists on"],
])("keeps the notes that are drawn while another device brings another meter: %s, %j, %s", (guardPolicy, there, _) => {
  const song = testSnapshot({ projectId: testId(90), clips: [testClip({ ravoscript: there.join("\n") })] });
  const { service, devices } = connectDevices([openTestStore(), openTestStore()], song);
  const [desk, laptop] = devices as [(typeof devices)[0], (typeof devices)[0]];
  desk.edit([{ type: "clip.content.replace", clipId, ravoscript: [...there, drawn].join("\n") }], "latest");
  const brought = { id: testId(91), trackId: testClip().trackId, name: "March", ravoscript: drawn };
  const clip = { ...brought, startBeat: 40, lengthBeats: 8 };
  // Taken before the devices are brought in step, so the meter change is planned without the C5
  // that the desk has just drawn.
  const { workingSnapshot } = laptop.state;
  laptop.edit([...planMeterChangeOps(workingSnapshot, "3/4"), { type: "clip.create", clip }], guardPolicy);
  bringInStep([desk]);
  const conflicts: boolean[] = [];
  // The decide callback notes whether the device is in conflict and keeps its local work. A
  // conflict is expected with no guard policy, and none with "latest".
  bringInStep(devices, {
    decide(device) {
      conflicts.push(device.isInConflict);
      keepLocal(device);
    },
  });
  expect(conflicts.includes(true)).toBe(guardPolicy === undefined);
  const notesOf = (id: string) => findClip(service.snapshot, id)!.ravoscript.split("\n").sort();
  // The fourth beat begins the second bar, and the fifth is the second one there.
  const former = there.length > 0 ? [...notes("F4", 1, 2, 3), "N: F4 @2:1 → 1"] : [];
  expect(notesOf(clipId)).toEqual(["N: C5 @2:2 → 1", ...former].sort());
  expect(notesOf(clip.id)).toEqual([drawn]);
});
