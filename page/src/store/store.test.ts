/*
 * Exercises the building blocks of the page's store: slices, ports, the current value, the
 * registry and event channels. Slice tests follow one order, which the code enforces: define,
 * compose (which creates the state), bind the root, and only then read or change. What a bind or
 * an add answers is the way to undo it, so much of the checking is about undoing twice, too late
 * or out of order. The slices share the module-wide `suspendableSlices`, and the channel test
 * replaces a global, so both are put back after each test.
 */
import { afterEach, describe, expect, it, vi } from "vitest";
import { composeStoreSlices } from "./composeStoreSlices.ts";
import { createCurrentValue } from "./currentValue.ts";
import { bindEventChannelPolicy, createEventChannel } from "./eventChannel.ts";
import { createRegistry } from "./registry.ts";
import { defineStorePort } from "./storePort.ts";
import { defineStoreSlice, suspendableSlices } from "./storeSlice.ts";

// Each `defineStoreSlice` adds to `suspendableSlices`. Without the reset, a test that takes the
// first entry would get a slice of an earlier test.
afterEach(() => {
  suspendableSlices.reset();
  globalThis.corvaneDesktop = undefined;
  vi.restoreAllMocks();
});

describe("a slice", () => {
  const defineZoom = (connect?: () => (() => void) | undefined) =>
    defineStoreSlice<{ zoom: number; zoomIn: () => void }>(
      "zoom",
      (set, get) => ({ zoom: 1, zoomIn: () => set({ zoom: get().zoom * 2 }) }),
      { connect },
    );
  const defineName = () => defineStoreSlice("name", () => ({ name: "" }));

  it("is a part of the one store, and can be read while it is bound", () => {
    const [zoom, name] = [defineZoom(), defineName()];
    // `bind` needs the keys that `create` notes down, and composing is what runs `create`.
    expect(() => zoom.slice.bind(zoom.store)).toThrow('Slice "zoom" was bound before it was created');
    const root = composeStoreSlices(zoom.slice, name.slice);
    expect(() => zoom.store.use).toThrow('Slice "zoom" is not bound. page/agentStore binds every slice.');

    const unbind = root.bind();
    expect(() => root.bind()).toThrow('Slice "zoom" is already bound');
    const heard = vi.fn();
    zoom.store.subscribe(heard);
    // `zoomIn` reads the state through `get`, so 1 becomes 2.
    zoom.store.getState().zoomIn();
    name.store.setState({ name: "one" });
    name.store.setState((state) => ({ name: `${state.name} more` }));
    expect(root.api.getState()).toMatchObject({ zoom: 2, name: "one more" });
    expect(root.api.getInitialState()).toMatchObject({ zoom: 1, name: "" });
    // One call for `zoomIn` and two for the changes of `name`: a subscriber of one slice also
    // hears changes of the others.
    expect(heard).toHaveBeenCalledTimes(3);
    expect(Object.keys(zoom.store.use)).toEqual(["zoom", "zoomIn"]);

    unbind();
    expect(() => name.store.getState()).toThrow("is not bound");
    // Slices share one flat state, so two of them can't both own the key `zoom`.
    expect(() => composeStoreSlices(defineZoom().slice, defineZoom().slice)).toThrow('has "zoom", which another');
  });

  it("connects when all slices are there, and leaves none behind when that fails", () => {
    const name = defineName();
    let fails = true;
    const disconnect = vi.fn();
    const first = defineStoreSlice("first", () => ({ first: 1 }), { connect: () => disconnect });
    // Reads the slice that is composed last. Were `zoom` connected as soon as it is bound itself,
    // the error would say that `name` is not bound.
    const zoom = defineZoom(() => {
      if (fails) throw new Error(`no use for "${name.store.getState().name}"`);
      return undefined;
    });
    const root = composeStoreSlices(first.slice, zoom.slice, name.slice);
    expect(() => root.bind()).toThrow('no use for ""');
    // `first` had already connected when `zoom` failed, so its connection must be undone.
    expect(disconnect).toHaveBeenCalledOnce();
    fails = false;
    // Succeeds only if the failed attempt left no slice bound; otherwise it would throw "already
    // bound".
    root.bind();
    expect(zoom.store.getState().zoom).toBe(1);
  });

  it("can be suspended; what was answered for an earlier binding does nothing to a later one", () => {
    const disconnect = vi.fn();
    const connect = vi.fn(() => disconnect);
    const zoom = defineZoom(connect);
    const [suspend] = suspendableSlices.snapshot();
    // Suspending a slice that isn't bound answers an operation that does nothing.
    suspend()();
    const root = composeStoreSlices(zoom.slice);
    const unbindFirst = root.bind();
    const resume = suspend();
    expect([connect, disconnect].map((step) => step.mock.calls.length)).toEqual([1, 1]);
    resume();
    // The second call finds a binding and leaves it alone; binding again would throw.
    resume();
    // Belongs to the binding that was suspended, not to the one that `resume` made. The slice
    // stays readable, and `disconnect` stays at one call.
    unbindFirst();
    expect(zoom.store.getState().zoom).toBe(1);
    expect([connect, disconnect].map((step) => step.mock.calls.length)).toEqual([2, 1]);
  });
});

it("keeps the newest binding in force, and uncovers the one before", () => {
  const port = defineStorePort<string>("transport", "page/agentStore");
  expect(() => port.read()).toThrow('Port "transport" is not bound. page/agentStore binds it.');
  const value = createCurrentValue<string>();
  // A port and a current value must stack their bindings alike, so both go through the same steps.
  for (const { bind, read } of [port, { bind: value.bind, read: value.current }]) {
    // Two bindings hold equal values, which shows that a removal goes by binding and not by value.
    const [removeOld, removeSame, removeNew] = ["old", "old", "new"].map(bind);
    expect(read()).toBe("new");
    removeOld();
    removeNew();
    // A repeated removal must not take away the "old" that now lies on top.
    removeNew();
    expect(read()).toBe("old");
    removeSame();
  }
  // With no binding left, a current value answers null, where a port throws.
  expect(value.current()).toBeNull();
});

it("takes snapshots of a registry that stay as they are", () => {
  const registry = createRegistry<string>();
  registry.add("one");
  const before = registry.snapshot();
  const remove = registry.add("two");
  expect([before, registry.snapshot()]).toEqual([["one"], ["one", "two"]]);
  expect(() => (before as string[]).push("three")).toThrow(TypeError);
  remove();
  expect(registry.snapshot()).toEqual(["one"]);
});

it("tells all listeners, also when one fails, and reports that", () => {
  const emit = vi.fn();
  globalThis.corvaneDesktop = { diagnostics: { emit } } as never;
  const log = vi.spyOn(console, "error").mockReturnValue();
  const failure = Object.assign(new RangeError("secret"), { name: "RangeError" });
  const channel = createEventChannel<number>("zoomed");
  const heard: string[] = [];
  // Removes itself while the event is being told, which must not make the later listeners miss it.
  const removeFirst = channel.on((zoom) => {
    heard.push(`first ${zoom}`);
    removeFirst();
  });
  channel.on(() => {
    throw failure;
  });
  channel.on((zoom) => heard.push(`third ${zoom}`));

  channel.emit(1);
  const useOldPolicy = bindEventChannelPolicy("rethrow");
  // Even when the failure is rethrown, the third listener has heard 2 before the error reaches the
  // caller.
  expect(() => channel.emit(2)).toThrow(failure);
  useOldPolicy();
  channel.emit(3);
  expect(heard).toEqual(["first 1", "third 1", "third 2", "third 3"]);
  expect(log).toHaveBeenCalledWith("[zoomed] listener failed", failure);
  // One report for each of the three emits, the rethrown one included.
  expect(emit).toHaveBeenCalledTimes(3);
  expect(emit.mock.calls[0][0]).toMatchObject({
    event: "runtime.exception",
    service: "ravo-agent",
    attributes: { source: "renderer", name: "RangeError" },
    error: { code: "EVENT_LISTENER_FAILED" },
  });
});
