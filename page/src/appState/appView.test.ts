/*
 * Checks when the combined view is rebuilt, when its followers are told, and which project changes
 * reach the sound under a new generation. Each test works on a studio started just before it and
 * stopped afterwards, and drives the real store, replica and generation counter. A mocked sink
 * shows what is handed on.
 */
import { workingGeneration } from "@corvane/project-ops";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { batchAppViewUpdates, getAppView, subscribeAppView, subscribeAppViewChanges } from "./appView.ts";
import { advanceAudioGeneration, bindAudioProjectionSink, stampProjectionChange } from "./audioProjection.ts";
import { setProjectReplica } from "./projectReplica.ts";
import type { ProjectionChange } from "./projectView.ts";
import { startStudioState } from "./testing/studioState.ts";

let studio: ReturnType<typeof startStudioState>;
beforeEach(() => {
  studio = startStudioState();
});
afterEach(() => studio.stop());

it("is the same object until the store, the project or the sound's generation changes", () => {
  let view = getAppView();
  expect(getAppView()).toBe(view);
  for (const change of [
    () => studio.store.setState({ projectName: "Song" }),
    () => setProjectReplica({ workingGenerationByProject: new Map([["p", workingGeneration(2)]]) }),
    () => advanceAudioGeneration(),
  ]) {
    change();
    expect(getAppView()).not.toBe(view);
    view = getAppView();
    expect(getAppView()).toBe(view);
  }
  // The last step changed the generation alone, yet the rebuilt view still carries the name and
  // the map set in the two steps before it.
  expect(view).toMatchObject({ projectName: "Song", workingGenerationByProject: new Map([["p", 2]]) });
});

it("tells its followers once for a batch, also when that fails, and not who has left meanwhile", () => {
  // The first follower throws on purpose, and its failure is reported to the console.
  vi.spyOn(console, "error").mockReturnValue();
  const heard: string[] = [];
  subscribeAppViewChanges(() => {
    heard.push("failing");
    throw new Error("no view");
  });
  subscribeAppView((view) => heard.push(`first ${view.projectName}`));
  const leave = subscribeAppViewChanges(() => heard.push("left"));
  const batch = () =>
    batchAppViewUpdates(() => {
      studio.store.setState({ projectName: "one" });
      // Joins in the middle of the batch, after the first change. The two changes that follow are
      // enough for it to be told at the end.
      subscribeAppView((view) => heard.push(`late ${view.projectName}`));
      // The inner batch ends here without telling anyone, because the outer one is still open.
      batchAppViewUpdates(() => setProjectReplica({}));
      studio.store.setState({ projectName: "two" });
      expect(heard).toEqual([]);
      // Its notification is already waiting by now, so leaving has to take it back too.
      leave();
      throw new Error("half done");
    });
  expect(batch).toThrow("half done");
  // Four changes of state and replica count would be too many: each follower is held once, in the
  // order it was first held, and reads the final name.
  expect(heard).toEqual(["failing", "first two", "late two"]);
  setProjectReplica({});
  // Outside a batch the three who remain hear at once: 3 + 3 = 6.
  expect(heard).toHaveLength(6);
});

/**
 * A change in which nothing can be heard. The cases replace whole members of it, so those that
 * touch the transport spread its other flags back in.
 */
const nothing: ProjectionChange = {
  stamp: { projectId: "p", sessionId: "s", workingGeneration: workingGeneration(1) },
  geometry: null,
  instrument: [],
  params: [],
  effects: [],
  automation: false,
  transport: { tempo: false, meter: false, loop: false },
};

// The number is how far the generation rises; null means that the sound is handed nothing. With 0
// the change still reaches the sink, under the generation it already had.
it.each<[string, Partial<ProjectionChange>, number | null]>([
  ["nothing", {}, null],
  ["the loop", { transport: { ...nothing.transport, loop: true } }, 0],
  ["a fader", { params: ["a"] }, 0],
  ["an effect", { params: ["a"], effects: ["a"] }, 1],
  ["the meter", { transport: { ...nothing.transport, meter: true } }, 1],
  ["the order of tracks", { geometry: { clipIds: [], trackListChanged: true } }, 1],
])("hands the sound a change of %s", (_what, change, generations) => {
  const apply = vi.fn();
  const unbind = bindAudioProjectionSink({ apply });
  // The counter belongs to the module and may have risen in earlier cases, so each case measures
  // from where it stands.
  const before = getAppView().audioGeneration;
  const stamped = stampProjectionChange({ ...nothing, ...change });
  unbind();
  expect(stamped?.stamp.audioGeneration ?? null).toBe(generations === null ? null : before + generations);
  expect(apply.mock.calls).toEqual(stamped ? [[stamped]] : []);
});
