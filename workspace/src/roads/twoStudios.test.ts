/*
 * Runs two real studios against one service and follows a project through publishing, opening
 * elsewhere, and two conflicts that are resolved in different ways. The desk reaches the service
 * directly and the laptop goes through a network that can be cut, so all work without a connection
 * is the laptop's. The helpers act on the screen by mouse and then mostly check the result in each
 * studio's local store. The steps build on each other: note counts and clip names further down
 * depend on what was drawn before.
 */
import { type ServiceProgram, startServiceProgram, stopServiceProgram } from "@corvane/page/api/service/testing";
import { openStudioNetwork, type StudioNetwork } from "@corvane/page/project/sync/testing";
import { afterEach, expect, it } from "vitest";
import { drag } from "./testing/drag.ts";
import { beginProject, drawNotes, keptClips, keptNotes, makeClip } from "./testing/musician.ts";
import { endStudios, type StartedStudio, startStudio } from "./testing/startStudio.ts";

const PASSWORD = "open sesame";
/**
 * Pixels that one beat takes in the arrangement: a click for beat 17 falls 147.9 pixels right of
 * the lane's left edge.
 */
const BEAT_WIDTH = 8.7;

let service: ServiceProgram | undefined;
let network: StudioNetwork | undefined;
// The studios end first, as they are clients of the other two. Either of those may be undefined if
// the test failed before it was started.
afterEach(async () => {
  await endStudios();
  network?.close();
  if (service) await stopServiceProgram(service);
});

it("gives two studios one project, also after a conflict over what one did without a connection", async () => {
  service = await startServiceProgram({ environment: { RAVO_SERVICE_PASSWORD: PASSWORD } });
  network = await openStudioNetwork(service.url);
  // Only the laptop gets the network's address, so setting that down leaves the desk connected.
  const [desk, laptop] = await Promise.all([openSignedIn(service.url), openSignedIn(network.url)]);
  await laptop.studio.getByRole("button", { name: "Skip tour" }).click();

  await beginProject(desk);
  await makeClip(desk);
  await drawNotes(desk, [0, 1]);
  await syncChip(desk, "Sync to cloud").click();
  await desk.studio.getByRole("button", { name: "Publish to cloud" }).click();
  await syncChip(desk, "Synced").waitFor();

  await laptop.studio.getByRole("button", { name: "Select project" }).click();
  const song = laptop.studio.getByRole("menuitemradio", { name: "Untitled 1" });
  await song.waitFor();
  // Goes down after the project is listed but before it is opened, so the laptop knows its name
  // and doesn't have its content.
  network.set("down");
  await song.click();
  await laptop.studio.getByText("Untitled 1 isn’t on this device yet. It opens once you are back online.").waitFor();
  network.set("up");
  await laptop.studio.getByRole("button", { name: "Select Clip" }).click();
  await laptop.studio.getByRole("button", { name: "Draw" }).click();
  await drawNotes(laptop, [2]);
  // Two notes from the desk and one from the laptop, read in the desk's store: the laptop's edit
  // has come all the way round.
  await expect.poll(() => keptNotes(desk.data)).toHaveLength(3);

  // One makes the clip longer, to where the other puts a new one meanwhile.
  network.set("down");
  await drawNotes(laptop, [4, 5]);
  // The clip covers beats 0 to 16. Four more would take it to 20, across beat 17, where the desk
  // adds its clip.
  await lengthenClip(laptop, "Clip", 4);
  await drawNotes(desk, [6, 7]);
  // Returns once the service has confirmed the clip, so the laptop is sure to meet a newer cloud
  // version when it reconnects.
  await addClip(desk, 17);
  network.set("up");
  await openConflict(laptop);
  await laptop.studio.getByRole("button", { name: "Keep local changes" }).click();
  await laptop.studio
    .getByRole("button", { name: /give up the rest of your changes to the clip “Clip” on “Track 1”/ })
    .click();
  await laptop.studio.getByText("1 change no longer fitted the cloud version and was given up").waitFor();
  await syncChip(laptop, "Synced").waitFor();

  // Three notes from before and two from each side make seven: giving up the clip's new length
  // must not cost any notes.
  await expect.poll(() => keptNotes(desk.data)).toHaveLength(7);
  await expect.poll(() => keptClips(laptop.data)).toEqual(keptClips(desk.data));

  network.set("down");
  // The same clash one clip further on, this time to leave it by way of a copy.
  await lengthenClip(laptop, "Clip 2", 4);
  await addClip(desk, 33);
  network.set("up");
  await openConflict(laptop);
  await laptop.studio
    .getByText("Your changes to the clip “Clip 2” on “Track 1” don’t fit the cloud version.")
    .waitFor();
  // No mouse reaches what lies behind the question, but the agent goes on there.
  await laptop.studio.locator("button", { hasText: "New track" }).dispatchEvent("click");
  await laptop.studio.locator("[role=menuitem]", { hasText: "MIDI track" }).dispatchEvent("click");
  await laptop.studio
    .getByText(/^“Restore cloud version” also discards your later changes to the track “Track/)
    .waitFor();
  await laptop.studio.getByRole("button", { name: "Duplicate as new project" }).click();
  // The chip offers publishing, as it did on the desk before the project was in the cloud: the
  // copy is local so far.
  await syncChip(laptop, "Sync to cloud").waitFor();
  // The copy is what was on the screen; the project itself goes on as the others have it.
  const clipOfOther = laptop.studio.getByRole("button", { name: "Select Clip 3" });
  await clipOfOther.waitFor({ state: "detached" });
  await laptop.studio.getByRole("button", { name: "Select project" }).click();
  // Without an exact match, a copy whose name contains this one would match too.
  await laptop.studio.getByRole("menuitemradio", { name: "Untitled 1", exact: true }).click();
  await syncChip(laptop, "Synced").waitFor();
  await clipOfOther.waitFor();
  expect([...desk.errors, ...laptop.errors]).toEqual([]);
}, 600_000);

/**
 * Drags the clip's end to the right and waits until the store holds a greater length. It checks
 * only that the clip grew, not by how much. The clip must already be in the store under this name,
 * or reading its length throws.
 */
async function lengthenClip({ page, studio, data }: StartedStudio, name: string, beats: number): Promise<void> {
  const lengthOf = () => keptClips(data).find((clip) => clip.name === name)!.lengthBeats;
  const before = lengthOf();
  const end = (await studio.getByRole("button", { name: `Resize ${name} end` }).boundingBox())!;
  const [x, y] = [end.x + end.width / 2, end.y + end.height / 2];
  await drag(page, [x, y], [x + beats * BEAT_WIDTH, y]);
  await expect.poll(lengthOf).toBeGreaterThan(before);
}

/** Ends when the hosted service has it. */
async function addClip({ page, studio, data }: StartedStudio, beat: number): Promise<void> {
  // Counted before the click and in the confirmed state, as the working state can grow without the
  // service.
  const count = keptClips(data, "confirmed").length;
  const lanes = (await studio.getByTestId("arrangement-drop-zone").boundingBox())!;
  await page.mouse.dblclick(lanes.x + beat * BEAT_WIDTH, lanes.y + 30);
  await expect.poll(() => keptClips(data, "confirmed")).toHaveLength(count + 1);
}

async function openConflict(studio: StartedStudio): Promise<void> {
  await syncChip(studio, "Sync conflict").click();
  await studio.studio.getByRole("button", { name: "Resolve conflict" }).click();
}

async function openSignedIn(serviceUrl: string): Promise<StartedStudio> {
  const started = await startStudio({ environment: { AGENT_API_BASE_URL: serviceUrl } });
  // The wait begins before the click and is awaited after it; begun later, it could miss the page
  // that the click opens.
  const opened = started.page.context().waitForEvent("page");
  await started.studio.getByRole("button", { name: "Sign in with browser" }).click();
  const site = await opened;
  await site.getByRole("textbox", { name: "Password" }).fill(PASSWORD);
  await site.getByRole("button", { name: "Allow this computer" }).click();
  await site.getByText("You are signed in.").waitFor();
  await site.close();
  return started;
}

/**
 * The state is part of the button's accessible name, so waiting for this locator is waiting for
 * that state.
 */
const syncChip = ({ studio }: StartedStudio, state: string) =>
  studio.getByRole("button", { name: `Project sync: ${state}. Show details` });
