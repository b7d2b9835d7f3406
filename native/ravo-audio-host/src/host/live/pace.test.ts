import { expect, test } from "vitest";
import { Pace } from "./pace.ts";

test("what is played by hand is heard later only for as long as a song needs much of a core", () => {
  const pace = new Pace();
  const leads = [0.2, 0.5, 0.3, 0.2, 0.3].map((share) => {
    pace.follow(share);
    return pace.leadFrom(512);
  });
  expect(leads).toEqual([512, 2048, 2048, 512, 512]);
});

test("a longer delay after dropouts is used to render more blocks in a row", () => {
  const pace = new Pace();
  pace.follow(0.5);
  expect([512, 3072, 8192].map((leadFrames) => pace.blocksFor(1, leadFrames))).toEqual([8, 12, 16]);
});

test("the head start of a song's first blocks is given back little by little", () => {
  const pace = new Pace();
  pace.beginAhead(4800);
  const leads = Array.from({ length: 4 }, () => {
    pace.pass(24_000);
    return pace.leadFrom(512);
  });
  expect(leads).toEqual([3812, 2312, 812, 512]);
});
