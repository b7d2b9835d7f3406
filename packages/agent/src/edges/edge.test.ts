/*
 * Tests the path of a call from the page's client through the serving side to a handler and back,
 * with a small catalogue of two channels. `connect` joins both sides in memory; other tests talk
 * to one side alone to see raw answers, malformed replies, the authority check or events. Together
 * they fix what may cross: decoded arguments, declared failures and valid event payloads.
 */
import { workingGeneration } from "@corvane/project-ops";
import { describe, expect, it, vi } from "vitest";
import { z } from "zod";
import { channel, EdgeError, edgeEvent, failure, idSchema, workingGenerationSchema } from "./edge.ts";
import { createEdgeClient, EdgeResponseError, matchEdgeFailure, subscribeEdgeEvent } from "./edgeClient.ts";
import { registerEdge, serveEdge } from "./serveEdge.ts";

const missing = failure("NOT_FOUND", { projectId: z.string() });

const edge = {
  rename: channel<[{ id: string }, string?, string?], string>({
    name: "test/rename",
    args: z.tuple([z.object({ id: idSchema }), z.string().optional(), z.string().optional()]),
    failures: [missing],
    // The id "deep" satisfies `idSchema`, so only this check can refuse it. The "0.type" expected
    // below is the path within the array parsed here, not the position of the argument.
    deepCheck: ({ id }) => {
      if (id === "deep") z.array(z.object({ type: z.literal("x") })).parse([{ type: "y" }]);
    },
  }),
  count: channel<[number], number>({ name: "test/count", args: z.tuple([workingGenerationSchema]) }),
};

/** The page's client, connected to the serving side as the bridge would, with records copied on the way. */
function connect(rename: (...args: unknown[]) => string, deepChecks = true) {
  // `failureOf` reads the property `failure` of whatever was thrown, so a plain error that carries
  // one is considered just like an `EdgeError`.
  const serve = serveEdge(
    edge,
    { rename, count: (generation) => generation + 1 },
    { deepChecks, failureOf: (error) => (error as { failure?: never }).failure },
  );
  // Cloning the reply stands for the bridge: the client gets a copy and can't lean on sharing
  // objects with the handler.
  const client = createEdgeClient(
    edge,
    () =>
      async (name, ...args) =>
        structuredClone(await serve(name, args)),
  );
  return { serve, client };
}

describe("an edge", () => {
  it("serves decoded arguments, fills up missing ones and drops undeclared fields", async () => {
    const rename = vi.fn(() => "done");
    const { client } = connect(rename);
    await expect(client.rename({ id: "a", extra: 1 } as { id: string })).resolves.toBe("done");
    expect(rename).toHaveBeenCalledWith({ id: "a" }, undefined, undefined);
    // The text is decoded to 7 before the handler adds 1. Undecoded, the addition would join texts
    // and give " 7 1".
    await expect(client.count(" 7 " as unknown as number)).resolves.toBe(workingGeneration(8));
  });

  // A surplus argument is refused by the tuple as a whole, whose path is empty and is therefore
  // written "(root)". A bad field has the argument's position in front: "0.id".
  it.each([
    ["a surplus argument", [{ id: "a" }, "b", "c", "d"], "(root): "],
    ["a bad field", [{ id: "" }], "0.id: "],
    ["what the deep check finds", [{ id: "deep" }], "0.type: "],
  ])("refuses %s before the handler runs", async (_, args, issue) => {
    const rename = vi.fn(() => "done");
    const { serve } = connect(rename);
    const result = await serve("test/rename", args);
    expect(result).toMatchObject({ ok: false, error: { code: "INVALID_REQUEST" } });
    expect(JSON.stringify(result)).toContain(`"Invalid request: ${issue}`);
    expect(rename).not.toHaveBeenCalled();
  });

  it("says what clock it expected", async () => {
    // The decoder gives null for -1, and the clock's schema turns that into an issue that names
    // both the expected kind and the value.
    await expect(connect(() => "").serve("test/count", [-1])).resolves.toMatchObject({
      error: { issues: ["0: expected a WorkingGeneration, got -1"] },
    });
  });

  it("passes declared failures on to the page and nothing else", async () => {
    // `secret` isn't declared in the failure's schema, so it is absent from what the page matches
    // below.
    const value = { code: "NOT_FOUND", message: "No such project", projectId: "p", secret: 1 };
    const thrown = await connect(() => {
      throw new EdgeError(value);
    })
      .client.rename({ id: "a" })
      .catch((error) => error);
    expect(thrown).toMatchObject({ name: "EdgeError", channel: "test/rename", message: "No such project" });
    expect(matchEdgeFailure(missing, thrown)).toEqual({
      code: "NOT_FOUND",
      message: "No such project",
      projectId: "p",
    });
    expect(matchEdgeFailure(failure("OTHER"), thrown)).toBeNull();

    // "BUSY" isn't among the failures of `rename`, so the error isn't turned into an answer. The
    // call rejects before there is a reply to clone, which is why the very same object arrives.
    const undeclared = Object.assign(new Error("busy"), { failure: { code: "BUSY", message: "busy" } });
    await expect(
      connect(() => {
        throw undeclared;
      }).client.rename({ id: "a" }),
    ).rejects.toBe(undeclared);
  });

  it("recognises a reply of another form", async () => {
    // The reply has the right outline, but `rename` declares no code "NEW". The client reports it
    // as an unreadable response and not as a failure that callers could match.
    const client = createEdgeClient(edge, () => async () => ({ ok: false, error: { code: "NEW", message: "" } }));
    await expect(client.rename({ id: "a" })).rejects.toThrow(EdgeResponseError);
    await expect(client.rename({ id: "a" })).rejects.toThrow("Invalid test/rename response: error: ");
  });

  it("asks for authority before anything else", async () => {
    const handlers = new Map<string, (event: string, ...args: unknown[]) => Promise<unknown>>();
    const serve = vi.fn(async () => ({ ok: true as const }));
    // The last argument is the authority check. It gets the event first, and its throw keeps the
    // call from `serve`; when it passes, the event goes along as the third argument.
    registerEdge<string>({ handle: (name, handler) => handlers.set(name, handler) }, edge, serve, (event) => {
      if (event !== "studio") throw new Error("Untrusted");
    });
    await expect(handlers.get("test/count")?.("stranger", 1)).rejects.toThrow("Untrusted");
    expect(serve).not.toHaveBeenCalled();
    await handlers.get("test/count")?.("studio", 1);
    expect(serve).toHaveBeenCalledWith("test/count", [1], "studio");
  });

  it("drops an event with a bad payload", () => {
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    const event = edgeEvent({ name: "test/changed", payload: z.object({ id: z.string() }) });
    const listener = vi.fn();
    // `forEach` also hands over an index and the array, yet the listener must get the payload
    // alone, without the undeclared `more`. The empty object lacks its `id` and leads to one
    // warning, not to a throw.
    subscribeEdgeEvent((_name, handler) => [{ id: "a", more: 1 }, {}].forEach(handler), event, listener);
    expect(listener.mock.calls).toEqual([[{ id: "a" }]]);
    expect(warn).toHaveBeenCalledExactlyOnceWith("[edge] dropped an invalid test/changed payload", expect.any(Array));
    warn.mockRestore();
  });
});
