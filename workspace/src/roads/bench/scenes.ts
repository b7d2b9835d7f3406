/*
 * Drives a music studio through its own screen with mouse and keys, in scenes whose details are
 * drawn by chance, while a short song stays the same underneath. writeSong has to run first,
 * because many scenes find their place by the tracks and clips that it makes. Scenes make their
 * changes to the song through desk.edit, and comeBack then undoes or deletes until the store holds
 * its earlier text again. Mouse positions come from measured boxes, so the zoom and the view that
 * one scene leaves behind matter to the next. compareWithScreen sets the screen against the stored
 * text.
 */
import { readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { drag, dropFiles } from "../testing/drag.ts";
import { call, writePart } from "../testing/writePart.ts";
import type { Desk } from "./desk.ts";

/**
 * Pixels at the left of the piano roll that belong to its keys. Beats are counted from behind
 * them.
 */
const ROLL_KEYS_WIDTH = 50;
/**
 * Both the length of a written part and the number of beats that drawNotes takes to fill the width
 * of the roll.
 */
const BEATS = 16;
const KEY_HEIGHT = 16;
/** The song has these. The first one stays empty. */
const TRACKS = ["Track 1", "Melody", "Bass"];
/**
 * The names under which writeSong makes the clips. Scenes look for buttons such as "Select Tune",
 * so the two places must agree.
 */
const CLIPS = ["Tune", "Low part"];
/**
 * With 16 beats these eight go round twice: beat 8 is C again, and octave 4 makes it "C4".
 */
const PITCHES = ["C", "D", "E", "F", "G", "F", "E", "D"];

const part = (track: string, clip: string, octave: number) =>
  writePart(
    track,
    clip,
    Array.from({ length: BEATS }, (_, beat) => PITCHES[beat % PITCHES.length] + octave),
  );

/** What stays while all else comes and goes. */
export async function writeSong(desk: Desk): Promise<void> {
  // The steps wait for one another by what appears: the track header shows that the project is
  // there, and the drop zone that its chat is.
  const { page, button } = desk;
  await button("Skip tour").click();
  await page.keyboard.press("Control+n");
  await desk.studio.getByRole("button", { name: /Create project/ }).click();
  await button("Track 1 options").waitFor();
  // The project is there before its chat, and nothing can be sent without one.
  await desk.studio.getByTestId("studio-empty-chat-drop-zone").waitFor();
  // Melody gets its notes in octave 4 and Bass in octave 2, 16 each. "Track 1" gets none, which
  // leaves its lane free for the clips of moveClips.
  await desk.ask("Begin a song", [...part("Melody", "Tune", 4), ...part("Bass", "Low part", 2)], "The song is begun.");
}

/** What a musician does, and how often. What a scene leaves behind is undone after it. */
export const SCENES: readonly { readonly play: (desk: Desk) => Promise<void>; readonly often: number }[] = [
  { play: drawNotes, often: 10 },
  { play: moveClips, often: 6 },
  { play: changeTracks, often: 4 },
  { play: mix, often: 4 },
  { play: shapeSound, often: 5 },
  { play: automate, often: 3 },
  { play: controlTransport, often: 8 },
  { play: recordTake, often: 2 },
  { play: askAgent, often: 3 },
  { play: lookAround, often: 5 },
  { play: openSettings, often: 2 },
  { play: changeProject, often: 2 },
  { play: dropAudio, often: 1 },
  { play: exportSong, often: 1 },
];

async function boxOf(desk: Desk, name: string) {
  // The mouse can only reach what lies in the viewport, so the control is scrolled there before it
  // is measured. The box is only good until something scrolls or changes its size.
  const control = desk.button(name).last();
  await control.scrollIntoViewIfNeeded();
  return (await control.boundingBox())!;
}

async function middleOf(desk: Desk, name: string): Promise<readonly [number, number]> {
  const { x, y, width, height } = await boxOf(desk, name);
  return [x + width / 2, y + height / 2];
}

/**
 * The names are matched exactly, because Playwright otherwise takes part of a name for a match,
 * too.
 */
async function showDetail(desk: Desk, view: "Clip" | "Device" | "Stacked" | "Mix"): Promise<void> {
  await desk.studio.getByRole("radio", { name: view, exact: true }).click();
}

/** What is on the screen takes memory, too: it is measured in the same view each time. */
export const showTune = (desk: Desk): Promise<void> => openClip(desk, "Tune");

async function openClip(desk: Desk, clip: string): Promise<void> {
  await showDetail(desk, "Clip");
  // More than one button may bear this name, and the first is taken. The Draw button then shows
  // that the piano roll is open and can be measured.
  await desk.button(`Select ${clip}`).first().click();
  await desk.button("Draw").waitFor();
}

async function drawNotes(desk: Desk): Promise<void> {
  const { chance, page, button } = desk;
  // Either part will do, since both are 16 beats long and leave the rows used here free.
  await openClip(desk, chance.of(CLIPS));
  await button("Draw").click();
  const roll = (await desk.studio.getByTestId("studio-piano-roll").boundingBox())!;
  // A roll 850 pixels wide has 800 for its 16 beats, thus 50 for each. Beat 3 in row 2 is then
  // clicked 225 pixels from the left and 117 from the top: 50 + 3.5 * 50, and 85 + 2 * 16.
  const beatWidth = (roll.width - ROLL_KEYS_WIDTH) / BEATS;
  // The part's own notes lie lower. Closer to the edge, the roll would scroll to show a note whole.
  const at = (beat: number, key: number) =>
    [roll.x + ROLL_KEYS_WIDTH + (beat + 0.5) * beatWidth, roll.y + 85 + key * KEY_HEIGHT] as const;
  // From beat to row, with at most one note on a beat. It must follow each move and deletion,
  // since later clicks find the notes by it.
  const drawn = new Map<number, number>();
  for (let count = chance.between(2, 8); count > 0; count -= 1) {
    const beat = chance.between(0, BEATS - 1);
    // A beat that comes up twice is skipped but still counted, so fewer notes may be drawn than
    // the count says.
    if (drawn.has(beat)) continue;
    drawn.set(beat, chance.between(0, 2));
    await desk.edit("a drawn note", () => page.mouse.click(...at(beat, drawn.get(beat)!)));
  }
  // With the Draw tool still chosen, the clicks and drags below would not be those of the Select
  // tool.
  await button("Select").click();
  // Changing the row of the present beat or deleting it is allowed while a Map is walked through,
  // and no beat comes twice by it.
  for (const [beat, key] of drawn) {
    if (chance.happens(0.3)) {
      // Rows 0, 1 and 2 lead to 1, 2 and 0. The next row is never the same one, so the drag always
      // has a way to go.
      const next = (key + 1) % 3;
      await desk.edit("a moved note", () => drag(page, at(beat, key), at(beat, next)));
      drawn.set(beat, next);
    } else if (chance.happens(0.2)) {
      await page.mouse.click(...at(beat, key));
      // The row in the map isn't corrected after this key, as the note is still selected and is
      // deleted right away.
      await desk.edit("a note that keys moved", () => page.keyboard.press(chance.of(["ArrowUp", "ArrowDown"])));
      await desk.edit("a deleted note", () => page.keyboard.press("Delete"));
      drawn.delete(beat);
    }
  }
  await page.keyboard.press("Control+a");
  // Ten to thirty pairs make 20 to 60 edits. Each step up is followed by one down, so the rows in
  // the map still hold for the clicks at the end.
  for (let steps = chance.between(10, 30); steps > 0; steps -= 1) {
    for (const key of ["ArrowUp", "ArrowDown"])
      await desk.edit("notes that keys moved", () => page.keyboard.press(key));
  }
  await page.keyboard.press("Escape");
  // Half the time the notes stay, and it is left to comeBack to take them away.
  if (chance.happens(0.5)) return;
  for (const [beat, key] of drawn) {
    await page.mouse.click(...at(beat, key));
    await desk.edit("a deleted note", () => page.keyboard.press("Delete"));
  }
}

async function moveClips(desk: Desk): Promise<void> {
  const { chance, page, studio } = desk;
  const tune = await boxOf(desk, "Select Tune");
  // The Tune is 16 beats long, so its width gives the scale of the arrangement: at 320 pixels a
  // beat has 20.
  const beatWidth = tune.width / BEATS;
  const lane = await boxOf(desk, "Track 1 options");
  const y = lane.y + lane.height / 2;
  // The horizontal place comes from the Tune and the vertical one from the header of Track 1,
  // whose lane is empty. Two pixels in, the new clip begins where the Tune does.
  await desk.edit("a new clip", () => page.mouse.dblclick(tune.x + 2, y + 10));
  const held = await middleOf(desk, "Select Clip");
  // Whole groups of four beats, from 4 to 24. With 20 pixels to a beat, a 3 here moves the clip by
  // 12 beats, or 240 pixels.
  const beats = 4 * chance.between(1, 6);
  await desk.edit("a moved clip", () => drag(page, held, [held[0] + beats * beatWidth, held[1]]));
  // The handle is measured only now, because the move has taken it along.
  const end = await middleOf(desk, "Resize Clip end");
  await desk.edit("a shortened clip", () => drag(page, end, [end[0] - 4 * beatWidth, end[1]]));
  const middle = await middleOf(desk, "Set cursor inside Clip");
  await page.mouse.click(...middle, { button: "right" });
  const choice = chance.of(["Split clip here", "Duplicate clip", "Delete clip"]);
  await desk.edit(choice, () => studio.getByRole("menuitem", { name: choice }).click());
  // After a deletion nothing is left to remove. Otherwise half the runs leave the clips to
  // comeBack.
  if (choice === "Delete clip" || chance.happens(0.5)) return;
  // The count is read once, before the first deletion. The clip to delete is looked up anew each
  // time, as the list grows shorter: two clips after a split take two rounds, both on the first.
  for (let left = await desk.button("Select Clip").count(); left > 0; left -= 1) {
    await desk.button("Select Clip").first().click();
    await desk.edit("a deleted clip", () => page.keyboard.press("Delete"));
  }
}

async function chooseOf(desk: Desk, button: string, item: string): Promise<void> {
  // The menu item is looked for in the whole studio, not within the button, so no other menu with
  // such an item may be open.
  await desk.button(button).last().click();
  await desk.studio.getByRole("menuitem", { name: item }).click();
}

/** Making a track is no step that undo takes back. */
async function changeTracks(desk: Desk): Promise<void> {
  const { chance } = desk;
  await desk.edit("a new track", () => chooseOf(desk, "New track", chance.of(["MIDI track", "Audio track"])));
  const doubled = chance.of(["Melody", "Bass"]);
  await desk.edit("a doubled track", () => chooseOf(desk, `${doubled} options`, "Duplicate track"));
  // The store has it first. A copy that was overlooked here would have more undone than this scene has done.
  await desk.button(`${doubled} 2 options`).waitFor();
  await deleteNewTracks(desk);
}

async function deleteNewTracks(desk: Desk): Promise<void> {
  const { studio } = desk;
  const tracks = studio.getByRole("region", { name: "Arrangement" }).getByRole("button", { name: / options$/ });
  // The names are copied before anything is deleted. The locator itself would be read anew and
  // skip headers as they move up.
  const names = await tracks.evaluateAll((headers) => headers.map((header) => header.getAttribute("aria-label") ?? ""));
  // "Melody 2 options" becomes "Melody 2", which isn't in TRACKS, so that track goes, while
  // "Melody options" stays.
  for (const name of names.filter((each) => !TRACKS.includes(each.replace(" options", "")))) {
    await desk.edit("a deleted track", () => chooseOf(desk, name, "Delete track"));
  }
}

/** By undo, and by hand where that takes back nothing. Says what is still different. */
export async function comeBack(desk: Desk, before: string, edits: number): Promise<boolean> {
  const { page, chance } = desk;
  // An open menu or dialog might otherwise get the undo keys.
  await page.keyboard.press("Escape");
  let undone = 0;
  let now = await desk.kept();
  // There are never more undos than the scene had edits. One more could take back a part of the
  // song itself. The undos count as edits of the desk, too.
  while (now !== before && undone < edits) {
    await page.keyboard.press("Control+z");
    undone += 1;
    desk.edits += 1;
    now = await desk.next(now);
  }
  now = await desk.kept();
  // Now and then the whole way is gone once more: after three undos come three redos and three
  // undos. If nothing was undone, no key is pressed.
  if (now === before && chance.happens(0.3)) {
    for (const key of ["Control+Shift+z", "Control+z"]) {
      for (let step = 0; step < undone; step += 1) await page.keyboard.press(key);
      now = await desk.kept();
    }
  }
  // The last undo may take its time.
  if (now === before || (await desk.next(now)) === before) return true;
  // The project goes first, since its deletion leads back to the song, and deleteNewTracks works
  // on whichever project is open.
  if (await desk.button("Actions for Untitled 2").count()) await deleteNewProject(desk);
  await deleteNewTracks(desk);
  // True means that the store holds exactly the text it held before the scene.
  return (await desk.kept()) === before;
}

async function mix(desk: Desk): Promise<void> {
  const { chance, page, studio } = desk;
  await showDetail(desk, chance.of(["Mix", "Clip"]));
  const arrangement = studio.getByRole("region", { name: "Arrangement" });
  for (let count = chance.between(2, 5); count > 0; count -= 1) {
    const track = chance.of(["Melody", "Bass"]);
    const slider = arrangement.getByRole("slider", { name: `${track} ${chance.of(["volume", "pan"])}` });
    // Measured anew in each round, because the slider is drawn by chance and may be another one.
    const { x, y, width, height } = (await slider.boundingBox())!;
    const from = [x + width / 2, y + height / 2] as const;
    // None of the distances is zero, so each drag moves the slider.
    await desk.edit("a level", () => drag(page, from, [from[0] + chance.of([-14, -9, 7, 12]), from[1]]));
  }
  const name = chance.of(["Mute", "Solo"]);
  await desk.edit(name, () => arrangement.getByRole("button", { name, exact: true }).first().click());
}

async function shapeSound(desk: Desk): Promise<void> {
  const { chance, page, studio } = desk;
  // The devices shown belong to the chosen track, so the track comes before the view.
  await desk
    .button(chance.of(["Melody", "Bass"]))
    .first()
    .click();
  await showDetail(desk, "Device");
  const devices = studio.getByRole("region", { name: "Devices" });
  await devices.getByRole("button").first().click();
  const browser = studio.getByRole("dialog", { name: "Instrument browser" });
  await browser.getByRole("button", { name: chance.of(["Bass", "Lead", "Pad", "Keys"]), exact: true }).click();
  const sounds = browser.getByRole("option");
  // The sounds are counted after the category is chosen: of five, the index is one from 0 to 4.
  await desk.edit("an instrument", async () => sounds.nth(chance.between(0, (await sounds.count()) - 1)).click());
  // The browser has to be gone before the mouse can reach the knobs behind it.
  await page.keyboard.press("Escape");
  for (const name of ["Oct", "Unison", "Fine"]) {
    const knob = (await devices.getByRole("spinbutton", { name, exact: true }).boundingBox())!;
    const [x, y] = [knob.x + knob.width / 2, knob.y + knob.height / 2];
    // Dragged straight up by 30 pixels from the middle of the knob.
    await desk.edit("a knob", () => drag(page, [x, y], [x, y - 30]));
  }
  const effect = chance.of(["Compressor", "EQ", "Filter", "Delay", "Reverb", "Distortion", "Chorus"]);
  await desk.edit("an effect", async () => {
    await devices.getByRole("button", { name: /^Add effect/ }).click();
    // No field is clicked first: the typed name goes to whatever the button has given the focus,
    // and Enter takes what is found.
    await page.keyboard.type(effect);
    await page.keyboard.press("Enter");
  });
}

async function automate(desk: Desk): Promise<void> {
  const { page, studio, chance } = desk;
  // A new lane begins with a point at the playhead, which must not lie where the others come.
  const stop = desk.button("Stop");
  if (await stop.isVisible()) await stop.click();
  await desk.button("Back to start").click();
  const hide = desk.button("Hide automation lanes for Melody");
  // One button or the other is there, depending on whether the lanes are open. Clicking without
  // looking would wait for a button that doesn't come.
  if (!(await hide.isVisible())) await desk.button("Show automation lanes for Melody").click();
  await desk.button("Add automation").click();
  await desk.edit("a lane", () => studio.getByRole("menuitemradio", { name: "Track Volume" }).click());
  // The Tune gives the horizontal scale and the header of the lane the vertical one. For a Tune at
  // 100 that is 320 wide, the points lie at 164, 260 and 356.
  const { x, width } = await boxOf(desk, "Select Tune");
  const lane = await boxOf(desk, "Disable Volume automation");
  for (const share of [0.2, 0.5, 0.8]) {
    const y = lane.y + lane.height / 2 + chance.between(-8, 8);
    await desk.edit("a point of a lane", () => page.mouse.dblclick(x + share * width, y));
  }
  // Folded again, so that the tracks below return to their places for the scenes that follow.
  await hide.click();
}

async function controlTransport(desk: Desk): Promise<void> {
  const { chance, page, studio } = desk;
  const transport = studio.getByRole("group", { name: "Transport" });
  const stop = transport.getByRole("button", { name: "Stop", exact: true });
  // An earlier scene may have left the song playing, and then there is no Play button to press.
  if (!(await stop.isVisible())) await transport.getByRole("button", { name: "Play", exact: true }).click();
  await stop.waitFor();
  const tune = await boxOf(desk, "Select Tune");
  for (let count = chance.between(1, 4); count > 0; count -= 1) {
    await page.waitForTimeout(chance.between(200, 1500));
    // The place 24 pixels above the lanes is clicked to move the playhead. It is measured in each
    // round.
    const lanes = (await studio.getByTestId("arrangement-drop-zone").boundingBox())!;
    if (chance.happens(0.3)) {
      // Its name says what it loops.
      const loop = transport.getByRole("button", { name: /^Loop/ });
      // Clicked twice, so the loop ends as it began.
      for (const what of ["a loop", "no loop"]) await desk.edit(what, () => loop.click());
    } else await page.mouse.click(tune.x + chance.between(4, Math.round(tune.width)), lanes.y - 24);
  }
  // What is changed next is often heard at once.
  if (chance.happens(0.6)) await stop.click();
}

async function recordTake(desk: Desk): Promise<void> {
  const { chance, page, button, studio } = desk;
  const arm = studio.getByRole("region", { name: "Arrangement" }).getByRole("button", { name: "Arm for recording" });
  // Arming is itself an edit, apart from the take, and is ended by the last click of the scene.
  await desk.edit("an armed track", () => arm.first().click());
  await button("Record").click();
  await button("Stop recording").waitFor();
  // The count-in.
  await page.waitForTimeout(2500);
  for (let count = chance.between(2, 8); count > 0; count -= 1) {
    // Each key is held for 60 to 300 milliseconds, which gives the notes their different lengths.
    await page.keyboard.press(chance.of(["a", "s", "d", "f", "g"]), { delay: chance.between(60, 300) });
  }
  await desk.edit("a take", () => page.keyboard.press("r"));
  await arm.first().click();
}

async function askAgent(desk: Desk): Promise<void> {
  const { chance, studio, button } = desk;
  const answer = `It has ${chance.between(1000, 9999)} notes more.`;
  // The tempo is drawn when the function is called, not when the list of answers is built.
  const tempo = () => [call("edit_project", { updates: { tempo: chance.between(80, 160) } })];
  await desk.edit("the agent's turn", () => desk.ask("More, please", [...part("Strings", "Pad", 3), tempo], answer));
  await button("Changes").click();
  // The turn is taken back as a whole here, with its notes and its tempo, rather than left to the
  // undo keys.
  await desk.edit("a turn taken back", () => button("Undo turn").first().click());
  await button("Arrange workspace").click();
  if (chance.happens(0.5))
    await studio
      .getByRole("button", { name: /^Delete / })
      .first()
      .click();
}

async function lookAround(desk: Desk): Promise<void> {
  const { chance, page, studio, button } = desk;
  await openClip(desk, chance.of(CLIPS));
  for (const place of ["arrangement-drop-zone", "studio-piano-roll"]) {
    const { x, y, width, height } = (await studio.getByTestId(place).boundingBox())!;
    // The wheel acts on what lies under the pointer, so the pointer is moved there before it
    // turns.
    await page.mouse.move(x + width / 2, y + height / 2);
    await page.keyboard.down("Control");
    for (let count = 6; count > 0; count -= 1) await page.mouse.wheel(0, chance.of([-120, -60, 60, 120]));
    await page.keyboard.up("Control");
    // The last turn goes 4000 to the left after 300 to the right, far enough to end at the start
    // again.
    for (const [across, down] of [
      [300, 0],
      [0, 200],
      [0, -200],
      [-4000, 0],
    ] as const)
      await page.mouse.wheel(across, down);
  }
  for (const surface of ["arrangement", "piano roll"]) {
    // It unfolds under the pointer.
    await studio.getByRole("button", { name: new RegExp(`^${surface} zoom`, "i") }).hover();
    // drawNotes reckons with 16 beats across the roll, which a zoom left behind would make wrong.
    await button(`Reset ${surface} zoom`).click();
  }
  for (const view of ["Stacked", "Mix", "Device", "Clip"] as const)
    if (chance.happens(0.5)) await showDetail(desk, view);
  // The views above come by chance, but the scene ends in the same one each time.
  await showDetail(desk, "Clip");
  await button("File Browser").click();
  // The second click closes what the first has opened.
  await button("File Browser").click();
}

async function openSettings(desk: Desk): Promise<void> {
  const { page, studio } = desk;
  await page.keyboard.press("Control+,");
  const sections = studio.getByRole("navigation", { name: "Settings sections" }).getByRole("button");
  for (const section of await sections.all()) await section.click();
  await page.keyboard.press("Escape");
  // Keys and clicks of the next scene would go to the dialog if it were still there.
  await studio.getByRole("dialog", { name: "Settings" }).waitFor({ state: "detached" });
}

async function changeProject(desk: Desk): Promise<void> {
  const { page, studio, button } = desk;
  await page.keyboard.press("Control+n");
  await desk.edit("a new project", () => studio.getByRole("button", { name: /Create project/ }).click());
  // The song has a "Track 1", too. Only when the Tune is gone does that name stand for the new
  // project.
  await button("Select Tune").waitFor({ state: "detached" });
  await button("Track 1 options").waitFor();
  const lanes = (await studio.getByTestId("arrangement-drop-zone").boundingBox())!;
  await desk.edit("a clip in it", () => page.mouse.dblclick(lanes.x + 2, lanes.y + 30));
  await deleteNewProject(desk);
}

async function deleteNewProject(desk: Desk): Promise<void> {
  await desk.button("Actions for Untitled 2").click();
  await desk.edit("a deleted project", () => desk.studio.getByRole("menuitem", { name: "Delete" }).click());
  // The Tune is back on the screen when the song is open again, and the next step may need it.
  await desk.button("Select Tune").waitFor();
}

async function dropAudio(desk: Desk): Promise<void> {
  const { page, studio } = desk;
  const file = join(desk.data, "tone.wav");
  writeTone(file);
  const lanes = (await studio.getByTestId("arrangement-drop-zone").boundingBox())!;
  // Dropped 20 pixels above the lower edge of the lanes. The name of the file, without its ending,
  // is what "Trim tone end" goes by.
  await desk.edit("a dropped file", () => dropFiles(page, [file], [lanes.x + 20, lanes.y + lanes.height - 20]));
  const end = await middleOf(desk, "Trim tone end");
  await desk.edit("a trimmed sound", () => drag(page, end, [end[0] - 20, end[1]]));
}

async function exportSong(desk: Desk): Promise<void> {
  const { chance, page, studio, button, data } = desk;
  // Clears away what earlier scenes put beside the studio's own folder, such as tone.wav, so that
  // files don't pile up.
  for (const name of readdirSync(data)) if (name !== "corvane-studio") rmSync(join(data, name), { recursive: true });
  await button("Export").click();
  const choices = studio.getByRole("dialog", { name: "Export" });
  const kind = chance.of(["Mix", "Stems", "MIDI"]);
  await choices.getByRole("radio", { name: kind }).click();
  await choices.getByRole("button", { name: /^Export/ }).click();
  // This second dialog is looked for in the page rather than in the studio, so the two Export
  // buttons aren't confused.
  await page
    .getByRole("dialog")
    .getByRole("button", { name: /^Export/ })
    .click();
  // The click waits for the notification, and so for the end of the export. After MIDI nothing is
  // waited for.
  if (kind !== "MIDI") await studio.getByRole("button", { name: /^Dismiss notification: .* exported/ }).click();
}

/** Two seconds at 44100 Hz, one channel, 16 bits. */
function writeTone(path: string): void {
  // One swing takes about 126 samples, so the tone has some 351 Hz. Its peak of 12000 keeps well
  // within the 16 bits.
  const samples = Int16Array.from({ length: 88_200 }, (_, at) => 12_000 * Math.sin(at / 20));
  // The header takes 44 bytes and the 88200 samples take 176400, which makes 176444 in all. The
  // size at byte 4 leaves out the first eight: 176436.
  const file = Buffer.alloc(44 + samples.byteLength);
  file.write("RIFF", 0);
  file.writeUInt32LE(36 + samples.byteLength, 4);
  file.write("WAVEfmt ", 8);
  file.writeUInt32LE(16, 16);
  file.writeUInt16LE(1, 20);
  file.writeUInt16LE(1, 22);
  file.writeUInt32LE(44_100, 24);
  // Bytes in a second: 44100 samples of two bytes each, on one channel.
  file.writeUInt32LE(88_200, 28);
  file.writeUInt16LE(2, 32);
  file.writeUInt16LE(16, 34);
  file.write("data", 36);
  file.writeUInt32LE(samples.byteLength, 40);
  Buffer.from(samples.buffer).copy(file, 44);
  writeFileSync(path, file);
}

/** What the screen shows of the song that the store holds. Empty when they agree. */
export async function compareWithScreen(desk: Desk, song: string): Promise<string> {
  const { page, studio } = desk;
  const { project, tracks, clips } = JSON.parse(song) as KeptSong;
  const arrangement = studio.getByRole("region", { name: "Arrangement" });
  const headers = await arrangement.getByRole("button", { name: / options$/ }).all();
  const shownTracks = await Promise.all(headers.map((header) => header.getAttribute("aria-label")));
  const tempo = await studio.getByRole("textbox", { name: "Tempo in BPM" }).inputValue();
  // Track names are sorted on both sides, so their order isn't compared, only which there are.
  const shown = [tempo, ...shownTracks.toSorted()];
  const kept = [`${project.tempo}`, ...tracks.map(({ name }) => `${name} options`).toSorted()];
  for (const { name, ravoscript } of clips) {
    await openClip(desk, name);
    const roll = (await studio.getByTestId("studio-piano-roll").boundingBox())!;
    // The click puts the focus into the roll, without which Control+a would select something else.
    // The song's own notes lie lower.
    await page.mouse.click(roll.x + ROLL_KEYS_WIDTH + 20, roll.y + 85);
    await page.keyboard.press("Control+a");
    // "16 selected" becomes "16" and is set against the number of stored lines that begin with
    // "N:". Only the count is compared, not the pitches.
    shown.push(`${name}: ${(await studio.getByText(/^\d+ selected/).innerText()).split(" ")[0]}`);
    kept.push(`${name}: ${ravoscript.split("\n").filter((line) => line.startsWith("N:")).length}`);
    // The selection is dropped before the next clip is opened.
    await page.keyboard.press("Escape");
  }
  return shown.join() === kept.join() ? "" : `The screen shows ${shown}, and the store holds ${kept}`;
}

/**
 * Only the fields that the comparison reads. The parsed text is taken to have them and isn't
 * checked.
 */
interface KeptSong {
  readonly project: { readonly tempo: number };
  readonly tracks: readonly { readonly name: string }[];
  readonly clips: readonly { readonly name: string; readonly ravoscript: string }[];
}
