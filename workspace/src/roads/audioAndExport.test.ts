/*
 * Follows two generated sound files through the studio: dropped, trimmed, crossfaded, given an
 * effect and automation, exported in several formats, and bundled. The bundle is then imported,
 * and its arrangement must show the same controls as the original. Last, the sound files are
 * deleted to see that the studio notices. It is one long test because later steps need what
 * earlier ones made, and clip positions are worked out from measured boxes rather than fixed
 * pixels.
 */
import { globSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { startSongModel } from "@corvane/chat/tools/testing";
import type { Locator } from "playwright-core";
import { afterEach, expect, it } from "vitest";
import { drag, dropFiles } from "./testing/drag.ts";
import { endStudios, newFolder, startStudio } from "./testing/startStudio.ts";
import { call, writePart } from "./testing/writePart.ts";

let model: Awaited<ReturnType<typeof startSongModel>> | undefined;

// Ends the studios first, then the model, if the test got as far as starting one.
afterEach(async () => {
  await endStudios();
  model?.stop();
});

const SAMPLE_RATE = 44_100;

/** Four seconds, which are eight beats: one channel, 16 bits. */
function writeTone(path: string, hertz: number): string {
  // 4 × 44,100 gives 176,400 samples. The typed array drops the fractions, and a peak of 12,000
  // stays well inside the 16-bit limit of 32,767.
  const samples = Int16Array.from(
    { length: 4 * SAMPLE_RATE },
    (_, at) => 12_000 * Math.sin((2 * Math.PI * hertz * at) / SAMPLE_RATE),
  );
  // The header takes 44 bytes and the samples 352,800, so the file has 352,844.
  const file = Buffer.alloc(44 + samples.byteLength);
  file.write("RIFF", 0);
  // The RIFF size leaves out the first eight bytes, which are the tag and this number itself: 44 −
  // 8 = 36, plus the samples.
  file.writeUInt32LE(36 + samples.byteLength, 4);
  file.write("WAVEfmt ", 8);
  // The format block has 16 bytes: type 1 for plain PCM, one channel, the sample rate, bytes per
  // second, bytes per sample frame, and bits per sample.
  file.writeUInt32LE(16, 16);
  file.writeUInt16LE(1, 20);
  file.writeUInt16LE(1, 22);
  file.writeUInt32LE(SAMPLE_RATE, 24);
  // One channel with two bytes per sample makes 88,200 bytes per second. This has to be changed
  // together with the two fields after it if the format changes.
  file.writeUInt32LE(SAMPLE_RATE * 2, 28);
  file.writeUInt16LE(2, 32);
  file.writeUInt16LE(16, 34);
  file.write("data", 36);
  file.writeUInt32LE(samples.byteLength, 40);
  // Wraps the memory of the samples without converting them, and copies it in right behind the
  // header.
  Buffer.from(samples.buffer).copy(file, 44);
  writeFileSync(path, file);
  return path;
}

/**
 * For elements known to be visible: a hidden one has no box, and the assertion doesn't check for
 * that.
 */
const boxOf = async (locator: Locator) => (await locator.boundingBox())!;

async function middleOf(locator: Locator): Promise<readonly [number, number]> {
  const { x, y, width, height } = await boxOf(locator);
  return [x + width / 2, y + height / 2];
}

it("takes audio files from the drop to every export, and a bundle back again", async () => {
  // The first message uses the replies up to "Here is a tune."; the second gets the bundle request
  // and its closing text.
  model = await startSongModel([
    ...writePart("Melody", "Tune", ["C4", "E4", "G4", "E4"]),
    () => "Here is a tune.",
    () => [call("request_media_action", { action: "export_project_bundle" })],
    () => "The bundle is written.",
  ]);
  const sounds = newFolder();
  const { studio, page, errors, data } = await startStudio({ environment: { RAVO_MODEL_BASE_URL: model.url } });
  const button = (name: string | RegExp) => studio.getByRole("button", { name });
  const ask = async (text: string) => {
    await studio.getByRole("textbox", { name: "Message" }).click();
    await page.keyboard.type(text);
    await page.keyboard.press("Enter");
  };
  await button("Skip tour").click();
  // The file names matter later: the clips are found as "low" and "high", and a stem is expected
  // as low.wav.
  const files = [writeTone(join(sounds, "low.wav"), 110), writeTone(join(sounds, "high.wav"), 440)];
  // Dropped before a project exists, the files must lead to a message instead of an import.
  await dropFiles(page, files, [40, 400]);
  await studio.getByText("No project is open.").waitFor();
  await page.keyboard.press("Control+n");
  await button(/Create project/).click();
  await button("Track 1 options").waitFor();
  // A new project has a track but no content, so the export has to say so. Escape closes it before
  // the chat is used.
  await button("Export").click();
  await studio.getByText("There is nothing to export yet").waitFor();
  await page.keyboard.press("Escape");
  await ask("Write me a tune");
  await studio.getByText("Here is a tune.").waitFor();

  const arrangement = await boxOf(studio.getByTestId("arrangement-drop-zone"));
  await dropFiles(page, files, [arrangement.x + 20, arrangement.y + 160]);
  // Waits for the second file, as both clips are measured next.
  await button("Select high").waitFor();

  const [low, high] = [await boxOf(button("Select low")), await boxOf(button("Select high"))];
  // The clips are eight beats long and high begins where low ends, so an eighth of the distance
  // between their left edges is one beat in pixels.
  const beat = (high.x - low.x) / 8;
  const [lowEnd, highStart] = [await middleOf(button("Trim low end")), await middleOf(button("Trim high start"))];
  // Low now runs from beat 0 to 4, counted from its own start.
  await drag(page, lowEnd, [low.x + 4 * beat, lowEnd[1]]);
  // High loses its first two beats and runs from beat 10 to 16. The poll below waits for its new
  // left edge, since the next drag is measured from it.
  await drag(page, highStart, [high.x + 2 * beat, highStart[1]]);
  await expect.poll(async () => Math.round((await boxOf(button("Select high"))).x)).toBe(Math.round(high.x + 2 * beat));
  const held = await middleOf(button("Select high"));
  // Six beats to the left puts high at beats 4 to 10, so that it touches the end of low. The
  // crossfade control between the two needs them side by side.
  await drag(page, held, [held[0] - 6 * beat, held[1]]);
  const creating = studio.getByRole("slider", { name: "Create crossfade to high for low" });
  // On a short clip it gets its size with the pointer.
  await creating.hover();
  const crossfade = await middleOf(creating);
  // Pulling the handle one beat to the left makes the crossfade, and the control then loses the
  // "Create" in its name.
  await drag(page, crossfade, [crossfade[0] - beat, crossfade[1]]);
  await studio.getByRole("slider", { name: "Crossfade to high for low", exact: true }).waitFor();

  await studio.getByRole("radio", { name: "Device" }).click();
  // The effect and the automation lane give the exports and the bundle more to carry than bare
  // clips.
  await button(/^Add effect/).click();
  await page.keyboard.type("reverb");
  await page.keyboard.press("Enter");
  await studio.getByRole("slider", { name: "Reverb Decay" }).waitFor();
  await button("Show automation lanes for low").click();
  await button("Add automation").click();
  await studio.getByRole("menuitemradio", { name: "Track Volume" }).click();
  await button("Disable Volume automation").waitFor();

  const dialog = page.getByRole("dialog");
  const choices = studio.getByRole("dialog", { name: "Export" });
  // Exporting takes two dialogs: the choices inside the studio, and then the one on the
  // surrounding page that confirms the file. MIDI is called without a format, so that step is left
  // out.
  const exportAs = async (kind: string, format?: string) => {
    await button("Export").click();
    await choices.getByRole("radio", { name: kind }).click();
    if (format) await choices.getByRole("radio", { name: format }).click();
    await choices.getByRole("button", { name: /^Export/ }).click();
    await dialog.getByRole("button", { name: /^Export/ }).click();
  };
  // Clicking waits for the notice, so this also waits for the export to finish. The name may match
  // in part, which is why "Stems exported to" is enough.
  const dismissNotice = (text: string) => button(`Dismiss notification: ${text}`).click();
  await exportAs("Mix", "WAV");
  await dismissNotice("Mix exported to Untitled 1.wav");
  await exportAs("Mix", "MP3");
  await dismissNotice("Mix exported to Untitled 1.mp3");
  await exportAs("Stems", "WAV");
  await dismissNotice("Stems exported to");
  // Has no notice to wait for here; the file itself is checked further down.
  await exportAs("MIDI");
  await ask("Now a bundle");
  await button("Choose destination").click();
  await dialog.getByRole("button", { name: "Export" }).click();
  await studio.getByText("The bundle is written.").waitFor();
  // MIDI files begin with the four letters MThd.
  expect(readFileSync(join(data, "Melody.mid")).toString("latin1", 0, 4)).toBe("MThd");
  // The mix files are named after the project, the stems after their tracks. More than 100,000
  // bytes rules out a file with little more than a header, and the name is passed along to tell
  // which one failed.
  for (const name of ["Untitled 1.wav", "Untitled 1.mp3", "low.wav", "Melody.wav"]) {
    expect(statSync(join(data, name)).size, name).toBeGreaterThan(100_000);
  }

  // All tracks, clips, fades and levels, by the names and values of their controls.
  const controls = async () => {
    const view = await studio.getByRole("region", { name: "Arrangement" }).ariaSnapshot();
    // Keeps the lines for buttons, sliders and groups, so plain text in the snapshot doesn't
    // affect the comparison.
    return view.split("\n").filter((line) => /- (button|slider|group) /.test(line));
  };
  // Taken before the import, because afterwards the copy is the open project.
  const original = await controls();
  await page.getByRole("menuitem", { name: "File" }).click();
  await page.getByRole("menuitem", { name: "Import Project…" }).click();
  await dialog.getByRole("option", { name: "Untitled 1.corbundle" }).click();
  await dialog.getByRole("button", { name: "Import" }).click();
  // Until it is open, the original is shown, which has the same controls.
  await studio.getByRole("heading", { name: "Untitled 1 (2)", level: 1 }).waitFor({ state: "attached" });
  // Polled, since the arrangement can still be filling in after the heading has appeared.
  await expect.poll(controls).toEqual(original);

  const isMissing = studio.getByText("The file of this sound is missing");
  await button("Select low").click();
  await studio.getByRole("radio", { name: "Clip", exact: true }).click();
  // Shows that the imported copy has its sounds, and that the message waited for below really
  // comes from the deletion.
  expect(await isMissing.count()).toBe(0);
  // Removes the sounds from the asset folders of both the original and the copy.
  for (const sound of globSync("corvane-studio/projects/*/assets/**/*.wav", { cwd: data })) rmSync(join(data, sound));
  // Stands in for the user coming back to the window, after which the missing file has to be
  // reported.
  await studio.evaluate(() => window.dispatchEvent(new Event("focus")));
  await isMissing.waitFor();
  // Checked last, so it covers errors from the whole run.
  expect(errors).toEqual([]);
}, 900_000);
