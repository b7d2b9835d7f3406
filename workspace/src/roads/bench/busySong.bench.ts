// What a frame costs the studio's page in a song of 100 tracks and 5,000 clips, while it plays and all meters move, and for
// how long the window stands still after an edit.
// With a file's name as its argument, it leaves the traces there.
import { join } from "node:path";
import { serializePitchNote } from "@corvane/midi-shared";
import { measureFrames } from "@corvane/page/testing";
import type { EngineProjectSnapshot, TrackRecord } from "@corvane/project-ops";
import Database from "better-sqlite3";
import { beginProject, drawNotes, makeClip } from "../testing/musician.ts";
import { endStudios, type StartedStudio, startStudio } from "../testing/startStudio.ts";

const [TRACKS, CLIPS_PER_TRACK, CLIP_BEATS] = [100, 50, 8];
const [FRAMES, MOST_MS] = [180, 8];
const MOST_AFTER_EDIT_MS = 50;
/** What else the machine does only adds to a figure: the least of several counts. */
const ROUNDS = 3;
const EDIT_ROUNDS = 6;

const desk = await startStudio();
const { page, studio } = desk;
await beginProject(desk);
await makeClip(desk);
await drawNotes(desk, [0, 1, 2, 3]);
await page.waitForTimeout(1000);
await makeBusy();
// What has come from elsewhere is read at the next look.
await studio.evaluate(() => location.reload());
await studio.locator("[data-clip-id]").first().waitFor();
await studio.getByRole("radio", { name: "Mix" }).click();
await page.waitForTimeout(5000);

const longest = [await measureEdits("stopped")];
await studio.getByRole("button", { name: "Play", exact: true }).click();
await page.waitForTimeout(5000);
longest.push(await measureEdits("playing"));
const late = [
  await measure("Playing", () => page.waitForTimeout(3000)),
  await measure("Scroll through time", () => wheel(desk, 40, 0)),
  await measure("Scroll through tracks", () => wheel(desk, 0, 40)),
];
await page.keyboard.down("Control");
late.push(await measure("Zoom", () => wheel(desk, 0, 12)));
await page.keyboard.up("Control");
if (process.argv[2]) await page.screenshot({ path: `${process.argv[2]}.png` });
await endStudios();
process.exit(Math.max(...late) > MOST_MS || Math.max(...longest) > MOST_AFTER_EDIT_MS ? 1 : 0);

async function measure(what: string, run: () => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    times.push(await measureFrames(page, what, run, { mostMs: MOST_MS, traceFile: process.argv[2] }));
    await page.waitForTimeout(500);
  }
  return Math.min(...times);
}

async function measureEdits(when: string): Promise<number> {
  const clip = studio.locator("[data-clip-id]").nth(1);
  const times: number[][] = [];
  for (let round = 0; round < EDIT_ROUNDS; round += 1) {
    await clip.click({ position: { x: 20, y: 8 } });
    await page.waitForTimeout(1000);
    const count = await countClips();
    const deleted = await longestFrameAfter("Delete");
    if ((await countClips()) !== count - 1) throw new Error("The clip is still there.");
    times.push([deleted, await longestFrameAfter("Control+z")]);
  }
  const [deleted, undone] = [0, 1].map((edit) => Math.min(...times.map((round) => round[edit]!)));
  console.log(
    `Longest frame while ${when}: ${deleted} ms after a clip is deleted, ${undone} ms after that is undone (at most ${MOST_AFTER_EDIT_MS} ms)`,
  );
  return Math.max(deleted!, undone!);
}

function countClips(): Promise<number> {
  return studio.locator("[data-clip-id]").count();
}

/** By the clock, as the user sees it: what the edit sets going may come in a later frame. */
async function longestFrameAfter(key: string): Promise<number> {
  const frames = studio.evaluate(
    () =>
      new Promise<number>((resolve) => {
        const start = performance.now();
        let [last, most] = [start, 0];
        requestAnimationFrame(function next() {
          const now = performance.now();
          most = Math.max(most, now - last);
          last = now;
          if (now - start < 2000) requestAnimationFrame(next);
          else resolve(Math.round(most));
        });
      }),
  );
  await page.waitForTimeout(100);
  await page.keyboard.press(key);
  return frames;
}

/** There and back. Each movement is answered with the next frame. */
async function wheel({ page: window, studio: frame }: StartedStudio, x: number, y: number) {
  const lanes = (await frame.getByTestId("arrangement-drop-zone").boundingBox())!;
  await window.mouse.move(lanes.x + 300, lanes.y + 100);
  for (let step = 0; step < FRAMES; step += 1) {
    const way = Math.floor(step / 45) % 2 ? -1 : 1;
    await window.mouse.wheel(x * way, y * way);
  }
}

/** Nobody could make so many clips by hand: the first track and its clip are copied, as one edit for each track. */
async function makeBusy() {
  const store = new Database(join(desk.data, "corvane-studio", "ravo-local.db"), { readonly: true });
  const { snapshot } = store
    .prepare<[], { snapshot: string }>("SELECT working_snapshot_json AS snapshot FROM project_state")
    .get()!;
  store.close();
  const { projectId, tracks } = JSON.parse(snapshot) as EngineProjectSnapshot;
  const { id: _, version: __, projectId: ___, ...track } = tracks[0] as TrackRecord & { projectId?: string };
  for (let row = 1; row < TRACKS; row += 1) {
    const id = crypto.randomUUID();
    const copies = Array.from({ length: CLIPS_PER_TRACK }, (_, place) => ({
      id: crypto.randomUUID(),
      trackId: id,
      startBeat: place * CLIP_BEATS,
      lengthBeats: CLIP_BEATS,
      contentOffsetBeats: 0,
      name: `Part ${place + 1}`,
      ravoscript: notes(36 + (row % 40), row % 3 ? 8 : 16),
    }));
    const ops = [
      { type: "track.create", track: { ...track, id, name: `Track ${row + 1}`, colorIndex: row % 8, ravoscript: "" } },
      ...copies.map((copy) => ({ type: "clip.create", clip: copy })),
    ];
    const edit = { projectId, clientOpId: crypto.randomUUID(), ops };
    const answer = await studio.evaluate(
      (input) =>
        (globalThis as unknown as StudioWindow).corvaneDesktop.localProject.invoke(
          "localproject/apply-local-mutation",
          input,
        ),
      edit,
    );
    if (!answer.ok) throw new Error(answer.error.message);
  }
}

type Answer = { readonly ok: true } | { readonly ok: false; readonly error: Error };

interface StudioWindow {
  readonly corvaneDesktop: { readonly localProject: { invoke(channel: string, input: object): Promise<Answer> } };
}

function notes(lowest: number, count: number): string {
  return Array.from({ length: count }, (_, index) =>
    serializePitchNote({
      pitch: lowest + ((index * 5) % 12),
      startBeats: (index * CLIP_BEATS) / count,
      durationBeats: CLIP_BEATS / count / 2,
      velocity: 60 + ((index * 37) % 60),
    }),
  ).join("\n");
}
