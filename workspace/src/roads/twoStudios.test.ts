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
  await expect.poll(() => keptNotes(desk.data), { timeout: 30_000 }).toHaveLength(3);

  // One splits the clip at a beat that the other cuts off meanwhile.
  network.set("down");
  await drawNotes(laptop, [4, 5]);
  const lanes = (await laptop.studio.getByTestId("arrangement-drop-zone").boundingBox())!;
  await laptop.page.mouse.click(lanes.x + 12 * BEAT_WIDTH, lanes.y + 45, { button: "right" });
  await laptop.studio.getByRole("menuitem", { name: "Split clip here" }).click();
  await expect.poll(() => keptClips(laptop.data)).toHaveLength(2);
  await drawNotes(desk, [6, 7]);
  const end = (await desk.studio.getByRole("button", { name: "Resize Clip end" }).boundingBox())!;
  const [x, y] = [end.x + end.width / 2, end.y + end.height / 2];
  await drag(desk.page, [x, y], [x - 6 * BEAT_WIDTH, y]);
  await expect.poll(() => keptClips(desk.data, "confirmed")[0].lengthBeats, { timeout: 30_000 }).toBeLessThan(12);

  network.set("up");
  await syncChip(laptop, "Sync conflict").click();
  await laptop.studio.getByRole("button", { name: "Resolve conflict" }).click();
  await laptop.studio.getByRole("button", { name: "Keep local changes" }).click();
  await laptop.studio.getByRole("button", { name: "Re-apply what still fits, and give up the rest." }).click();
  await laptop.studio.getByText("1 change no longer fitted the cloud version and was given up").waitFor();
  await syncChip(laptop, "Synced").waitFor();

  await expect.poll(() => keptNotes(desk.data), { timeout: 30_000 }).toHaveLength(7);
  await expect.poll(() => keptClips(laptop.data), { timeout: 30_000 }).toEqual(keptClips(desk.data));
  expect([...desk.errors, ...laptop.errors]).toEqual([]);
}, 300_000);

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
