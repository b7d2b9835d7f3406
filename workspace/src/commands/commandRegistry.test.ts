import { sessionSlice } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { expect, it } from "vitest";
import { commandRegistry } from "./commandRegistry.ts";

it("has an answer to everything that the main menu offers", () => {
  composeStoreSlices(sessionSlice).bind();
  const offered = Object.values(commandRegistry).filter(
    // The menu greys out only what tells it of its state. What is native, the browser does as well.
    ({ menu, native, stateful, enabled }) => menu && !native && !(stateful && enabled?.() === false),
  );
  expect(offered.length).toBeGreaterThan(0);
  expect(offered.filter(({ run }) => !run).map(({ id }) => id)).toEqual([]);
});
