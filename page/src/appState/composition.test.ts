/*
 * Checks how composition settings are kept for each project and how a project's record spreads to
 * the list, the catalog, the open project's settings and the transport. The tests go through the
 * real stores of a freshly started studio. What matters throughout is which project is open, since
 * the same call has a different reach for the open project than for another.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { compositionStore, onCompositionLayoutZoom } from "./compositionSlice.ts";
import { projectMetadataPublisher } from "./projectMetadataPublisher.ts";
import { shellStore } from "./shellSlice.ts";
import { startStudioState } from "./testing/studioState.ts";

let studio: ReturnType<typeof startStudioState>;
beforeEach(() => {
  studio = startStudioState();
});
afterEach(() => studio.stop());

const composition = () => compositionStore.getState();

it("takes the chosen model along into a new project, and each project's own settings back", () => {
  studio.store.setState({ projectId: "one" });
  composition().setCompositionSettings({ selectedModel: "M", tempo: 90 });
  studio.store.setState({ projectId: "two" });
  // Nothing was set for this project yet: the model comes along from the first one, while the
  // tempo is 120 and not the 90 chosen there.
  expect(composition().loadCompositionSettings("two")).toMatchObject({ selectedModel: "M", tempo: 120 });
  composition().setCompositionSettings({ selectedModel: "N" });
  studio.store.setState({ projectId: "one" });
  // The mode given on loading decides which view the shell shows; the model and tempo are the
  // project's own, untouched by the choice of N in between.
  composition().loadCompositionSettings("one", { editorMode: "effect-chain" });
  expect(composition().activeCompositionSettings).toMatchObject({ selectedModel: "M", tempo: 90 });
  expect(shellStore.getState()).toMatchObject({ clipViewVisible: false, deviceViewVisible: true });
  expect(composition().getCompositionSettings("two").selectedModel).toBe("N");
});

it("drops what is kept elsewhere now, tells of a new zoom, and resets to what the studio was made with", () => {
  const zoomed = vi.fn();
  const stopListening = onCompositionLayoutZoom(zoomed);
  composition().setCompositionDefaults({ tempo: 90 });
  // Names no project and brings no call to the listener: the one call expected below belongs to
  // the next line.
  composition().setCompositionSettings({ noteZoom: 3 });
  composition().setCompositionSettings({ editorMode: "piano-roll", noteZoom: 2 }, "one");
  stopListening();
  expect(composition().getCompositionSettings("one")).toMatchObject({ tempo: 90, noteZoom: 2 });
  // The mode passed along with the zoom isn't kept among the project's settings.
  expect(composition().getCompositionSettings("one")).not.toHaveProperty("editorMode");
  // The listener gets both zoom values, though just the note zoom was set.
  expect(zoomed.mock.calls).toEqual([
    [{ projectId: "one", zoom: { pianoRollDisplayedBars: 4, pianoRollNoteZoom: 2 } }],
  ]);
  // Goes back to a tempo of 120, past the default of 90 that was set above.
  composition().resetCompositionSettings("one");
  expect(composition().getCompositionSettings("one").tempo).toBe(120);
});

it("publishes a project's record to everything that shows it, and the open one's to the transport", () => {
  // Holds two values that aren't taken over as they are: a volume of 3 arrives as 0, and an update
  // time of null leaves the listed one in place.
  const record = { id: "one", name: "New", revision: 2, timeSignature: "6/8", masterVolumeDb: 3, updatedAt: null };
  const listed = { id: "one", name: "Old", updatedAt: "yesterday" };
  studio.store.setState({ projects: [listed, { ...listed, id: "two" }], projectId: "two", projectName: "Two" });
  studio.store.getState().upsertCatalogProject({ id: "one", name: "Old" });
  const untouched = studio.readTransport();
  projectMetadataPublisher.publishProjectMetadata("one", record);
  // The same object, not just an equal one: a record of a project that isn't open leaves the
  // transport alone.
  expect(studio.readTransport()).toBe(untouched);
  expect(studio.store.getState()).toMatchObject({
    projectName: "Two",
    projects: [{ name: "New", masterVolumeDb: 0, updatedAt: "yesterday" }, { name: "Old" }],
    activeCompositionSettings: { timeSignature: "4/4" },
  });

  // From here on the first project is the active one, so the same kind of record now reaches the
  // transport and the shown name.
  projectMetadataPublisher.publishActiveProject("one");
  projectMetadataPublisher.publishProjectMetadata("one", {
    ...record,
    loopStart: 4,
    loopEnd: 2,
    tempo: 80,
    quantization: 0.66,
  });
  // A loop that would end at 2, before its start at 4, ends at 5 instead, and having loop bounds
  // doesn't switch looping on.
  expect(studio.readTransport()).toEqual({
    tempo: 80,
    loopStart: 4,
    loopEnd: 5,
    isLooping: false,
    masterVolumeDb: 0,
  });
  // The quantization of 0.66 comes out as exactly two thirds.
  expect(studio.store.getState()).toMatchObject({
    projectName: "New",
    activeCompositionSettings: { timeSignature: "6/8", tempo: 80, quantization: 2 / 3 },
  });
  // A new name has to arrive in the open project and the catalog alike, while the tags go to the
  // matching entry of the list.
  projectMetadataPublisher.applyProjectCatalogView("one", { name: "Newest", tags: ["a"] });
  expect(studio.store.getState()).toMatchObject({ projectName: "Newest", projects: [{ tags: ["a"] }, {}] });
  expect(studio.store.getState().catalog.projects.get("one")?.name).toBe("Newest");

  // Forgetting puts tempo and loop back to 120 and 0 to 16, so nothing of the last project stays
  // in the transport.
  projectMetadataPublisher.forgetProjectMetadata();
  expect(studio.readTransport()).toMatchObject({ tempo: 120, loopStart: 0, loopEnd: 16 });
});
