/*
 * Tests both ways of serving a plain edge: who gets through to the handlers, and how failures come
 * back. `serve` stands in for the registry with a map and returns a function that calls a channel
 * by name, as one of ours or as a stranger. The last test leaves this small edge and looks through
 * the real catalogue for names used twice.
 */
import { expect, it, vi } from "vitest";
import * as plain from "./plain/index.ts";
import { plainChannel, plainEvent } from "./plain/plainEdge.ts";
import { registerPlainEdge, registerWrappedEdge } from "./servePlainEdge.ts";

const edge = {
  open: plainChannel<() => string>("test/open"),
  read: plainChannel<(id: string) => string | null>("test/read", 1),
  write: plainChannel<(id: string, text?: string) => string>("test/write", 2),
};

function serve(register: (registry: { handle(name: string, handler: never): void }) => void) {
  const handlers = new Map<string, (request: { isOurs: boolean }, ...args: unknown[]) => unknown>();
  // `never` fits any type, so the handler goes into the map without a cast, whatever signature the
  // registration gave it.
  register({ handle: (name, handler) => void handlers.set(name, handler) });
  // Being async, it turns an error thrown at once into a rejection, which `rejects` below needs. A
  // name that was never registered answers undefined and so fails the expectation.
  return async (name: string, isOurs: boolean, ...args: unknown[]) => handlers.get(name)?.({ isOurs }, ...args);
}

const assertTrustedSender = ({ isOurs }: { isOurs: boolean }) => {
  if (!isOurs) throw new Error("a stranger");
};

it("keeps strangers from every channel but the open ones", async () => {
  const write = vi.fn((_: unknown, id: unknown) => `wrote ${id}`);
  const ask = serve((registry) =>
    registerPlainEdge(
      registry,
      edge,
      { open: () => "open", read: () => "secret", write },
      {
        assertTrustedSender,
        openToAll: ["open"],
        refusals: { read: null },
      },
    ),
  );
  // The stranger gets through to `open`, which is in `openToAll`, and gets the null from
  // `refusals` on `read`. The third call shows that the null wasn't the handler's own answer.
  expect(await Promise.all([ask("test/open", false), ask("test/read", false), ask("test/read", true, "a")])).toEqual([
    "open",
    null,
    "secret",
  ]);
  // `write` is neither open nor given a refusal, so the error of the sender check itself reaches
  // the caller.
  await expect(ask("test/write", false, "a")).rejects.toThrow("a stranger");
  // A rejection alone wouldn't show this: the check has to come before the handler, or the write
  // would already be done.
  expect(write).not.toHaveBeenCalled();
  expect(await ask("test/write", true, "a")).toBe("wrote a");
});

it("answers failures as records where the edge does, a stranger's included", async () => {
  const answerFailure = (error: unknown, channel: string) => `${channel}: ${(error as Error).message}`;
  // Rejects instead of throwing at once, so the error can only become an answer if the handler's
  // promise is awaited.
  const fails = async () => {
    throw new Error("no disk");
  };
  const handlers = { open: fails, read: fails, write: fails };
  const plainAsk = serve((registry) =>
    registerPlainEdge(registry, edge, handlers, { assertTrustedSender, answerFailure }),
  );
  const wrappedAsk = serve((registry) =>
    registerWrappedEdge(registry, edge, handlers, {
      assertTrustedSender,
      wrap: async (work, channel) => {
        try {
          // Without `await` the promise would leave the `try` before it rejects, and the `catch`
          // would miss the error.
          return await work();
        } catch (error) {
          return answerFailure(error, channel);
        }
      },
    }),
  );
  for (const ask of [plainAsk, wrappedAsk]) {
    expect(await ask("test/read", true)).toBe("test/read: no disk");
    // On the wrapped edge this holds only if the sender is checked inside `work`; a check before
    // `wrap` would throw past the `catch`.
    expect(await ask("test/read", false)).toBe("test/read: a stranger");
  }
});

it("has each name once", () => {
  // Picks the catalogues by the end of their export's name, which passes over helpers such as
  // `plainChannel`. An edge exported with another ending would escape this test.
  const entries = Object.entries(plain).flatMap(([name, value]) =>
    /(Edge|Events|Messages)$/.test(name) ? Object.values(value as Record<string, { name: string }>) : [],
  );
  const names = entries.map(({ name }) => name);
  // A set drops repeats: three names with one used twice would give 2 against 3.
  expect(new Set(names).size).toBe(names.length);
  // Guards against an empty list, for which the comparison above would pass as 0 against 0.
  expect(names).toContain(plainEvent("deep-link").name);
});
