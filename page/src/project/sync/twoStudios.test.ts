/*
 * Runs two studios against one real service program and checks that they end up with the same
 * project. The first tests each play one fixed story about lost connections, undo or cuts made
 * twice; the last one draws random stories of edits, network states, waits and restarts. All share
 * the service and both studios, but each story gets a new project through `openTogether`. Network
 * changes aren't reset between tests, so a test that cuts a connection also has to restore it.
 */
import { type EngineProjectSnapshot, type ProjectOperation, stableStringify } from "@corvane/project-ops";
import * as fc from "fast-check";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import {
  type ServiceProgram,
  type Studio,
  signInStudio,
  startServiceProgram,
  stopServiceProgram,
} from "../../api/service/testing/index.ts";
import { type EditWish, editWishes, makeEdit } from "./testing/generatedEdits.ts";
import { openSyncStudio, type SyncStudio } from "./testing/studio.ts";
import type { NetworkState } from "./testing/studioNetwork.ts";

let service: ServiceProgram;
/**
 * Speaks to the service directly, outside both studios' networks, so it can prepare and inspect a
 * project whatever state those are in.
 */
let account: Studio;
let desk: SyncStudio;
let laptop: SyncStudio;
beforeAll(async () => {
  for (const level of ["debug", "info", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  service = await startServiceProgram();
  account = await signInStudio(service);
  // The awaits run one after the other. Opening a studio resets the module registry and sets a
  // mock, so two at once could get each other's modules.
  [desk, laptop] = [await openSyncStudio(service), await openSyncStudio(service)];
});
afterAll(async () => {
  // The studios go first, as their pages and networks still depend on the service.
  await Promise.all([desk.close(), laptop.close()]);
  await stopServiceProgram(service);
});

/**
 * The given operations reach the service before either studio opens the project, so both begin
 * with the same content and neither has made it as an edit of its own.
 */
async function openTogether(ops: readonly ProjectOperation[] = []): Promise<string> {
  const { id, revision } = await account.api.getProject((await account.api.createProject("Song")).id);
  if (ops.length > 0) {
    await account.api.applyProjectOps(id, { clientOpId: crypto.randomUUID(), baseRevision: revision, ops });
  }
  await Promise.all([desk, laptop].map((studio) => openIn(studio, id)));
  return id;
}

/** A verse on the bass. */
async function openWithClip() {
  const [trackId, clipId] = [crypto.randomUUID(), crypto.randomUUID()];
  const clip = { id: clipId, trackId, name: "Verse", ravoscript: "", startBeat: 0, lengthBeats: 8 };
  await openTogether([
    { type: "track.create", track: { id: trackId, name: "Bass" } },
    { type: "clip.create", clip },
  ]);
  return { trackId, clipId };
}

/**
 * `open` starts the session that `boot` then works on, so the order can't be turned round.
 */
async function openIn({ page }: SyncStudio, projectId: string): Promise<void> {
  await page.open(projectId);
  await page.boot();
}

const addTrack = (name: string): ProjectOperation => ({
  type: "track.create",
  track: { id: crypto.randomUUID(), name },
});
/**
 * Sorted, so that the tests don't depend on whose track came first.
 */
const names = ({ page }: SyncStudio) =>
  page
    .shownTracks()
    .map(({ name }) => name)
    .sort();

it("shows each what the other does, at once and after a time without a connection", async () => {
  await openTogether();
  await desk.page.edit([addTrack("Bass")]);
  await vi.waitFor(() => expect(names(laptop)).toEqual(["Bass"]));

  laptop.network.set("down");
  await laptop.page.edit([addTrack("Lead")]);
  await desk.page.edit([addTrack("Drums")]);
  // Checked without waiting: the laptop's own track shows while it is offline, and the desk's
  // "Drums" can't have reached it.
  expect(names(laptop)).toEqual(["Bass", "Lead"]);
  laptop.network.set("up");
  await laptop.page.boot();
  for (const studio of [desk, laptop]) {
    await vi.waitFor(() => expect(names(studio)).toEqual(["Bass", "Drums", "Lead"]));
  }
});

// The desk writes "Mine" while offline, when it still sees "Bass", but sends it after "Theirs" has
// arrived. Undo must therefore lead to "Theirs", not to the "Bass" that the desk saw when it made
// the edit.
it("undoes to what the other has made before an edit was sent", async () => {
  const id = crypto.randomUUID();
  await openTogether([{ type: "track.create", track: { id, name: "Bass" } }]);
  const rename = (name: string): ProjectOperation => ({ type: "track.update", trackId: id, updates: { name } });
  desk.network.set("down");
  await desk.page.edit([rename("Mine")]);
  await laptop.page.edit([rename("Theirs")]);
  // Gets "Theirs" to the service while the desk is still cut off, which fixes the order that the
  // test is about.
  await laptop.page.boot();
  desk.network.set("up");
  await desk.page.boot();
  const bothShow = async (name: string) => {
    for (const studio of [desk, laptop]) await vi.waitFor(() => expect(names(studio)).toEqual([name]));
  };
  await bothShow("Mine");
  await desk.page.undo();
  await bothShow("Theirs");
  await desk.page.redo();
  await bothShow("Mine");
  // A second round shows that redo, too, has kept "Theirs" as the name to return to.
  await desk.page.undo();
  await bothShow("Theirs");
});

// The laptop renames the track and moves the clip from 0 to 8, then the desk moves it back to 0.
// Undoing the laptop's move would change nothing, so its undo goes on to the rename and "Bass"
// returns. The desk's undo must then not bring back 8, a place that the laptop has given up.
it("goes on to the edit before where the other has already moved a clip back, which stays there when that is undone, too", async () => {
  const { trackId, clipId } = await openWithClip();
  const bothShow = async (name: string, startBeat: number) => {
    for (const studio of [desk, laptop]) {
      await vi.waitFor(() =>
        expect([names(studio), studio.page.shownClips()[0]?.startBeat]).toEqual([[name], startBeat]),
      );
    }
  };
  const move = (startBeat: number): ProjectOperation => ({ type: "clip.move", clipId, startBeat });
  await laptop.page.edit([{ type: "track.update", trackId, updates: { name: "Lead" } }]);
  await laptop.page.edit([move(8)]);
  await bothShow("Lead", 8);
  await desk.page.edit([move(0)]);
  await bothShow("Lead", 0);
  await laptop.page.undo();
  await bothShow("Bass", 0);
  await desk.page.undo();
  // The expected state is already on show, so waiting alone would pass at once. The boot first
  // fetches whatever the desk's undo may have sent.
  await laptop.page.boot();
  await bothShow("Bass", 0);
});

// The laptop moves the clip from 0 to 8, the desk from 8 to 16. The laptop's undo finds its 8
// covered by 16 and reports that nothing was undone, yet it still counts: when the desk takes back
// its own move, the clip goes to 0, not 8.
it("says that nothing was undone where the other has moved the clip since, also when that counts once they undo theirs", async () => {
  const { clipId } = await openWithClip();
  const bothShow = async (startBeat: number) => {
    for (const { page } of [desk, laptop]) {
      await vi.waitFor(() => expect(page.shownClips()[0]?.startBeat).toBe(startBeat));
    }
  };
  for (const [{ page }, startBeat] of [
    [laptop, 8],
    [desk, 16],
  ] as const) {
    await page.edit([{ type: "clip.move", clipId, startBeat }]);
    // Both must show the first move before the second is made, so that the desk's edit really
    // starts from 8.
    await bothShow(startBeat);
  }
  await laptop.page.undo();
  expect(laptop.page.notices.at(-1)).toBe("Nothing was undone: those changes were edited again since.");
  await laptop.page.boot();
  await desk.page.boot();
  await desk.page.undo();
  await bothShow(0);
});

// "Next" covers beats 24 to 32. The desk shortens it to 2 and puts "Verse" at 26; the laptop then
// moves "Verse" on to 30. The desk's undo would give "Next" its 8 beats back, but just 30 - 24 = 6
// are free, and "Verse" stays where the laptop put it.
it("says that a clip came back in part where the other has put another one into the rest of its place", async () => {
  const { trackId, clipId } = await openWithClip();
  const nextId = crypto.randomUUID();
  const next = { id: nextId, trackId, name: "Next", ravoscript: "", startBeat: 24, lengthBeats: 8 };
  const over = (startBeat: number): ProjectOperation => ({ type: "clip.move", clipId, startBeat });
  const bothShow = async (lengthBeats: number, startBeat: number) => {
    for (const { page } of [desk, laptop]) {
      const find = (id: string) => page.shownClips().find((clip) => clip.id === id);
      await vi.waitFor(() =>
        expect([find(nextId)?.lengthBeats, find(clipId)?.startBeat]).toEqual([lengthBeats, startBeat]),
      );
    }
  };
  await desk.page.edit([{ type: "clip.create", clip: next }]);
  // Both changes are one edit, so a single undo takes back the shortening and the move together.
  await desk.page.edit([{ type: "clip.update", clipId: nextId, patch: { lengthBeats: 2 } }, over(26)]);
  await bothShow(2, 26);
  await laptop.page.edit([over(30)]);
  await bothShow(2, 30);
  await desk.page.undo();
  await bothShow(6, 30);
  expect(desk.page.notices.at(-1)).toBe("Undo didn't put every clip back as it was: others are in the way.");
});

// Both cut the clip at beat 4, each with its own id for the new piece. The laptop's cut arrives
// first, so the desk's piece gives way to it, and the selection must pass from `mine` to `theirs`
// instead of pointing at a clip that is gone.
it("keeps the piece open that somebody works on when the other has made the same cut before", async () => {
  const { clipId } = await openWithClip();
  const cut = (createdClipId: string): ProjectOperation => ({
    type: "clip.split",
    clipId,
    splitBeat: 4,
    createdClipId,
  });
  const [mine, theirs] = [crypto.randomUUID(), crypto.randomUUID()];
  desk.network.set("down");
  await desk.page.edit([cut(mine)]);
  desk.page.openClip(mine);
  await laptop.page.edit([cut(theirs)]);
  await laptop.page.boot();
  desk.network.set("up");
  await desk.page.boot();
  await vi.waitFor(() => expect(desk.page.shownClips().map(({ id }) => id)).toEqual([clipId, theirs]));
  expect(desk.page.openClipId()).toBe(theirs);
});

type Step =
  | { readonly kind: "edit"; readonly wish: EditWish }
  | { readonly kind: "network"; readonly state: NetworkState }
  | { readonly kind: "restart" | "boot" }
  | { readonly kind: "wait"; readonly ms: number };

/**
 * The weights add up to 21, so about 12 steps in 21 are edits and one is a restart. "silent" isn't
 * among the network states drawn here.
 */
const steps: fc.Arbitrary<Step> = fc.oneof(
  { weight: 12, arbitrary: editWishes.map((wish): Step => ({ kind: "edit", wish })) },
  {
    weight: 3,
    arbitrary: fc.constantFrom("up", "slow", "down", "deaf").map((state): Step => ({ kind: "network", state })),
  },
  { weight: 3, arbitrary: fc.integer({ min: 1, max: 40 }).map((ms): Step => ({ kind: "wait", ms })) },
  { weight: 2, arbitrary: fc.constant<Step>({ kind: "boot" }) },
  { weight: 1, arbitrary: fc.constant<Step>({ kind: "restart" }) },
);

/**
 * Carries out one step and adds to `accepted` the edits that the page took on; the last check of
 * the property relies on that list.
 */
async function take(studio: SyncStudio, projectId: string, step: Step, accepted: ProjectOperation[]): Promise<void> {
  switch (step.kind) {
    case "edit": {
      // The working snapshot comes from the studio's own store, so a wish lands on what this
      // studio has now, even while it is offline.
      const state = await studio.page.storedState();
      const operation = state && makeEdit(state.workingSnapshot, step.wish);
      if (operation && (await studio.page.edit([operation])).status === "accepted") accepted.push(operation);
      break;
    }
    case "network":
      studio.network.set(step.state);
      break;
    case "wait":
      await new Promise((resolve) => setTimeout(resolve, step.ms));
      break;
    case "boot":
      // Not awaited, so that the next steps fall into the middle of the sync. It may well fail on
      // a lost connection, which is part of the story.
      studio.page.boot().catch(() => {});
      break;
    case "restart":
      await studio.restart();
      // The restarted page has no session yet, and `studio.page` is now the new page, so the
      // project must be opened before the boot.
      await studio.page.open(projectId);
      studio.page.boot().catch(() => {});
  }
}

/** Until both have sent everything and have all that the service has. */
async function comeToRest(projectId: string): Promise<EngineProjectSnapshot> {
  // One round may not do: the desk boots before the laptop has sent its work and can then be a
  // revision behind until the next round. The limit turns an endless disagreement into an error.
  for (let round = 0; round < 100; round += 1) {
    for (const { page, network } of [desk, laptop]) {
      network.set("up");
      // The decision comes before the boot and is for the local work, so that edits made offline
      // aren't simply dropped.
      if (await page.conflict()) await page.keepLocal();
      await page.boot().catch(() => {});
    }
    const snapshot = await account.api.getProjectSnapshot(projectId);
    const inStep = await Promise.all([desk, laptop].map(({ page }) => page.isInStep(snapshot)));
    if (inStep.every(Boolean)) return snapshot;
  }
  throw new Error("The studios never come to rest");
}

/** Without what says when something was written, which each side notes for itself. */
const contentOf = ({ project, tracks, clips }: EngineProjectSnapshot) => {
  // Sorted, so two lists with the same entities in another order count as equal.
  const untimed = (entities: readonly object[]) =>
    entities.map((entity) => stableStringify({ ...entity, createdAt: null, updatedAt: null })).sort();
  return { project: untimed([project]), tracks: untimed(tracks), clips: untimed(clips) };
};

/** What the user sees of it. */
const seenOf = ({ tracks, clips }: Pick<EngineProjectSnapshot, "tracks" | "clips">) =>
  [
    ...tracks.map(({ id, name, orderIndex }) => `${id} ${orderIndex} ${name}`),
    ...clips.map(({ id, trackId, startBeat, ravoscript }) => `${id} ${trackId} ${startBeat} ${ravoscript}`),
  ].sort();

/**
 * Also sets the test's time limit, at a minute for each run: the default of 4 allows 240 seconds.
 */
const NUM_RUNS = Number(process.env.SYNC_RUNS ?? 4);

it(
  "gives two studios the same project, whatever connections and pages are lost in between",
  async () => {
    // Each entry pairs a studio, 0 for the desk and 1 for the laptop, with its step; a story has
    // 10 to 40 of them.
    const stories = fc.array(fc.tuple(fc.nat(1), steps), { minLength: 10, maxLength: 40, size: "max" });
    const property = fc.asyncProperty(stories, async (story) => {
      const trackId = crypto.randomUUID();
      const projectId = await openTogether([
        { type: "track.create", track: { id: trackId, name: "Bass" } },
        ...[0, 8].map((startBeat): ProjectOperation => {
          return {
            type: "clip.create",
            clip: { id: crypto.randomUUID(), trackId, name: `Clip at ${startBeat}`, startBeat },
          };
        }),
      ]);
      const accepted: ProjectOperation[] = [];
      for (const [index, step] of story) await take([desk, laptop][index], projectId, step, accepted);
      const snapshot = await comeToRest(projectId);
      for (const { page } of [desk, laptop]) {
        const state = await page.storedState();
        // Compares what is stored with the service at once, as `comeToRest` has seen both in step;
        // the view below may follow a little later and is waited for.
        expect(contentOf(state!.workingSnapshot)).toEqual(contentOf(snapshot));
        const shown = () => seenOf({ tracks: page.shownTracks(), clips: page.shownClips() });
        await vi.waitFor(() => expect(shown()).toEqual(seenOf(snapshot)));
      }
      const deleted = new Set(accepted.flatMap((each) => (each.type === "track.delete" ? each.trackId : [])));
      const made = accepted.flatMap((each) => (each.type === "track.create" ? (each.track.id ?? []) : []));
      const present = new Set(snapshot.tracks.map(({ id }) => id));
      // Equal projects alone would also pass if both had lost the same work. So each accepted new
      // track must still be there, unless an accepted edit has deleted it.
      expect(made.filter((id) => !present.has(id) && !deleted.has(id))).toEqual([]);
    });
    // Stops at the first failing story without shrinking it: ids and timing differ from run to
    // run, so a shortened story might not fail the same way.
    await fc.assert(property, { numRuns: NUM_RUNS, endOnFailure: true });
  },
  NUM_RUNS * 60_000,
);
