/*
 * Kills the studio in the middle of playing and drawing, starts it again on the same data, and
 * expects every note that had reached the store, with no alert or dialog.
 */
import { once } from "node:events";
import { afterEach, expect, it } from "vitest";
import { beginProject, drawNotes, keptNotes, makeClip } from "./testing/musician.ts";
import { endStudios, startStudio } from "./testing/startStudio.ts";

afterEach(endStudios);

it("has every note after it was killed while it played and was drawn in, and doesn't speak of it", async () => {
  const killed = await startStudio();
  const { data, studio } = killed;
  await beginProject(killed);
  await makeClip(killed);
  await drawNotes(killed, [0, 1, 2, 3]);
  await studio.getByRole("button", { name: "Play", exact: true }).click();
  await studio.getByRole("button", { name: "Stop", exact: true }).waitFor();
  await drawNotes(killed, [4, 5, 6, 7]);
  // Only notes seen in the store are held against the next start.
  await expect.poll(() => keptNotes(data)).toHaveLength(8);
  const notes = keptNotes(data);
  // These may be lost: nobody has answered yet that they are kept.
  await drawNotes(killed, [8, 9]);
  killed.process.kill("SIGKILL");
  // The data is opened again only after the old process has ended.
  await once(killed.process, "exit");

  const next = await startStudio({ data });
  await next.studio.getByRole("button", { name: "Quantize all" }).waitFor();
  // Notes 8 and 9 may be there or not, so eight, nine or ten notes all pass.
  expect(keptNotes(data)).toEqual(expect.arrayContaining([...notes]));
  expect(await next.studio.getByRole("alert").or(next.studio.getByRole("dialog")).count()).toBe(0);
  expect(next.errors).toEqual([]);
}, 600_000);
