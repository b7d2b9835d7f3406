/*
 * Checks that one search for unknown choices can run inside another without ending it.
 */
import { expect, it } from "vitest";
import { z } from "zod";
import { findEnumDrift, openEnum } from "./openEnum.ts";

it("finds unknown choices also after another answer was read on the way", () => {
  const choice = openEnum(["midi", "audio"]);
  const nested = z.string().refine((text) => findEnumDrift(z.object({ kind: choice }), JSON.parse(text)).length === 1);
  const answer = { inner: '{ "kind": "video" }', kind: "video" };
  // `kind` is read after `inner`, so it is found only if the inner search puts the shared flag
  // back as it was.
  expect(findEnumDrift(z.object({ inner: nested, kind: choice }), answer)).toEqual([["kind"]]);
});
