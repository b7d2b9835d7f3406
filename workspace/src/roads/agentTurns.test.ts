import { type ModelCall, type ModelStep, startSongModel } from "@corvane/chat/tools/testing";
import type { Frame } from "playwright-core";
import { afterEach, expect, it, vi } from "vitest";
import { endStudios, startStudio } from "./testing/startStudio.ts";

let model: Awaited<ReturnType<typeof startSongModel>> | undefined;

afterEach(async () => {
  await endStudios();
  model?.stop();
});

const call = (name: ModelCall["name"], input: object): ModelCall => ({ name, input });

/** One track with one clip of notes that last a beat each. */
function writePart(trackName: string, clipName: string, pitches: readonly string[]): readonly ModelStep[] {
  const clip = { trackName, clipName };
  const text = pitches.map((pitch, beat) => `N: ${pitch} @${1 + Math.floor(beat / 4)}:${1 + (beat % 4)} → 1 ~90`);
  return [
    () => [
      call("edit_tracks", { operations: [{ op: "create", trackName }] }),
      call("edit_arrangement", {
        operations: [{ op: "create", ...clip, startBeat: 0, lengthBeats: pitches.length }],
      }),
    ],
    () => [call("inspect_clip", { ...clip, includeRavoscript: true })],
    ([{ data }]) => [
      call("edit_ravoscript", {
        ...{ ...clip, baseSnapshot: data.baseSnapshot },
        operations: [{ op: "replace_all", text: text.join("\n") }],
      }),
    ],
  ];
}

it("keeps what the person has done when a step and then the turn of the agent are taken back", async () => {
  model = await startSongModel([
    ...writePart("Melody", "Tune", ["C4", "D4", "E4", "F4", "G4", "F4", "E4", "D4"]),
    () => "Here is a tune.",
    ...writePart("Bass", "Low part", ["C2", "G1", "C2", "G1"]),
    () => [call("edit_project", { updates: { tempo: 90 } })],
    () => "It has a bass now.",
  ]);
  const { studio, page, errors } = await startStudio({ environment: { RAVO_MODEL_BASE_URL: model.url } });
  await studio.getByRole("button", { name: "Skip tour" }).click();
  await page.keyboard.press("Control+n");
  await studio.getByRole("button", { name: /Create project/ }).click();
  const message = studio.getByRole("textbox", { name: "Message" });
  const ask = async (text: string, answer: string) => {
    await message.click();
    await page.keyboard.type(text);
    await page.keyboard.press("Enter");
    await studio.getByText(answer).waitFor();
  };
  await ask("Write me a tune", "Here is a tune.");
  await ask("Now a slower one, with a bass", "It has a bass now.");
  const tempo = studio.getByRole("textbox", { name: "Tempo in BPM" });
  expect(await tempo.inputValue()).toBe("90");

  await studio.getByRole("button", { name: "Select Tune" }).click();
  await page.screenshot({ path: "/tmp/roads245/t1.png" });
  console.log(await studio.getByTestId("studio-piano-roll").evaluate((e) => e.outerHTML + JSON.stringify(e.getBoundingClientRect())));

  await studio.getByRole("button", { name: "Changes" }).click();
  await studio.getByText("Project settings").hover();
  await page.screenshot({ path: "/tmp/roads245/t2.png" });
  await studio.getByRole("button", { name: "Revert Project settings" }).click();
  await vi.waitFor(async () => expect(await tempo.inputValue()).toBe("120"));
  await studio.getByRole("button", { name: "Select Low part" }).waitFor({ state: "detached" });
}, 120_000);
