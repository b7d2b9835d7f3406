import { afterEach, expect, it } from "vitest";
import { endStudios, startStudio } from "./testing/startStudio.ts";

afterEach(endStudios);

it("opens a workspace on a machine that has nothing", async () => {
  const { studio, page, errors } = await startStudio();
  await studio.getByRole("button", { name: "Skip tour" }).click();
  await page.keyboard.press("Control+n");
  await studio.getByRole("button", { name: /Create project/ }).click();
  await studio.getByText("Track 1").first().waitFor();
  expect(errors).toEqual([]);
}, 120_000);
