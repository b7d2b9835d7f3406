import { type ServiceProgram, startServiceProgram, stopServiceProgram } from "@corvane/page/api/service/testing";
import { openStudioNetwork, type StudioNetwork } from "@corvane/page/project/sync/testing";
import { afterEach, expect, it } from "vitest";
import { drag } from "./testing/drag.ts";
import { beginProject, drawNotes, keptClips, keptNotes, makeClip } from "./testing/musician.ts";
import { endStudios, type StartedStudio, startStudio } from "./testing/startStudio.ts";

const PASSWORD = "open sesame";
const BEAT_WIDTH = 8.7;

let service: ServiceProgram | undefined;
let network: StudioNetwork | undefined;
afterEach(async () => {
  await endStudios();
  network?.close();
  if (service) await stopServiceProgram(service);
});

it("gives two studios one project, also after a conflict over what one did without a connection", async () => {
  service = await startServiceProgram({ environment: { RAVO_SERVICE_PASSWORD: PASSWORD } });
  network = await openStudioNetwork(service.url);
  const [desk, laptop] = await Promise.all([openSignedIn(service.url), openSignedIn(network.url)]);
  await laptop.studio.getByRole("button", { name: "Skip tour" }).click();

  await beginProject(desk);
  await makeClip(desk);
  await drawNotes(desk, [0, 1]);
  await syncChip(desk, "Sync to cloud").click();
  await desk.studio.getByRole("button", { name: "Publish to cloud" }).click();
  await syncChip(desk, "Synced").waitFor();

  await laptop.studio.getByRole("button", { name: "Select project" }).click();
  await laptop.studio.getByRole("menuitemradio", { name: "Untitled 1" }).click();
  await laptop.studio.getByRole("button", { name: "Select Clip" }).click();
  await laptop.studio.getByRole("button", { name: "Draw" }).click();
  await drawNotes(laptop, [2]);
  await expect.poll(() => keptNotes(desk.data)).toHaveLength(3);

  // One splits the clip at a beat that the other cuts off meanwhile.
  network.set("down");
  await drawNotes(laptop, [4, 5]);
  await splitClip(laptop, 12);
  await drawNotes(desk, [6, 7]);
  await cutClipEnd(desk, 6);
  network.set("up");
  await openConflict(laptop);
  await laptop.studio.getByRole("button", { name: "Keep local changes" }).click();
  await laptop.studio.getByRole("button", { name: "Re-apply what still fits, and give up the rest." }).click();
  await laptop.studio.getByText("1 change no longer fitted the cloud version and was given up").waitFor();
  await syncChip(laptop, "Synced").waitFor();

  await expect.poll(() => keptNotes(desk.data)).toHaveLength(7);
  await expect.poll(() => keptClips(laptop.data)).toEqual(keptClips(desk.data));

  network.set("down");
  await splitClip(laptop, 8);
  await cutClipEnd(desk, 4);
  network.set("up");
  await openConflict(laptop);
  await laptop.studio.getByText("Your changes to the clip “Clip” on “Track 1” don’t fit the cloud version.").waitFor();
  await laptop.studio.getByRole("button", { name: "Duplicate as new project" }).click();
  await syncChip(laptop, "Sync to cloud").waitFor();
  // The copy is what was on the screen; the project itself goes on as the others have it.
  const splitHalf = laptop.studio.getByRole("button", { name: "Select Clip 2" });
  await splitHalf.waitFor();
  await laptop.studio.getByRole("button", { name: "Select project" }).click();
  await laptop.studio.getByRole("menuitemradio", { name: "Untitled 1", exact: true }).click();
  await syncChip(laptop, "Synced").waitFor();
  await splitHalf.waitFor({ state: "detached" });
  expect([...desk.errors, ...laptop.errors]).toEqual([]);
}, 600_000);

async function splitClip({ page, studio, data }: StartedStudio, beat: number): Promise<void> {
  const lanes = (await studio.getByTestId("arrangement-drop-zone").boundingBox())!;
  await page.mouse.click(lanes.x + beat * BEAT_WIDTH, lanes.y + 45, { button: "right" });
  await studio.getByRole("menuitem", { name: "Split clip here" }).click();
  await expect.poll(() => keptClips(data)).toHaveLength(2);
}

/** Ends when the hosted service has it. */
async function cutClipEnd({ page, studio, data }: StartedStudio, beats: number): Promise<void> {
  const [{ lengthBeats }] = keptClips(data, "confirmed");
  const end = (await studio.getByRole("button", { name: "Resize Clip end" }).boundingBox())!;
  const [x, y] = [end.x + end.width / 2, end.y + end.height / 2];
  await drag(page, [x, y], [x - beats * BEAT_WIDTH, y]);
  await expect.poll(() => keptClips(data, "confirmed")[0].lengthBeats).toBeLessThan(lengthBeats);
}

async function openConflict(studio: StartedStudio): Promise<void> {
  await syncChip(studio, "Sync conflict").click();
  await studio.studio.getByRole("button", { name: "Resolve conflict" }).click();
}

async function openSignedIn(serviceUrl: string): Promise<StartedStudio> {
  const started = await startStudio({ environment: { AGENT_API_BASE_URL: serviceUrl } });
  const opened = started.page.context().waitForEvent("page");
  await started.studio.getByRole("button", { name: "Sign in with browser" }).click();
  const site = await opened;
  await site.getByRole("textbox", { name: "Password" }).fill(PASSWORD);
  await site.getByRole("button", { name: "Allow this computer" }).click();
  await site.getByText("You are signed in.").waitFor();
  await site.close();
  return started;
}

const syncChip = ({ studio }: StartedStudio, state: string) =>
  studio.getByRole("button", { name: `Project sync: ${state}. Show details` });
