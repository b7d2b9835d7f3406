/*
 * Builds the instruments page, opens it in a browser and answers its requests for instruments from
 * memory. The manifest request gets a made-up list, and each other path under /instruments/ gets
 * the same half-second tone, so no sample files are needed. The caller receives close together
 * with the page and has to call it when done.
 */
import { join } from "node:path";
import type { Page } from "playwright-core";
import { buildStudioPages } from "../../media/testing/buildStudioPages.ts";

export interface InstrumentsPage {
  readonly page: Page;
  /** For files that a test drops. */
  readonly folder: string;
  close(): Promise<void>;
}

/** The instruments in the machine's browser, over the real main process. */
export async function openInstrumentsPage(theme = "studio"): Promise<InstrumentsPage> {
  const { open, folder, close } = await buildStudioPages(join(import.meta.dirname, "instrumentsPage"));
  const page = await open({
    address: `#${theme}`,
    viewport: { width: 900, height: 640 },
    prepare: (page) =>
      page.route(
        ({ pathname }) => pathname.startsWith("/instruments/"),
        (route) =>
          route.fulfill(
            route.request().url().includes("/manifest.json")
              ? { json: MANIFEST }
              : { body: SAMPLE, contentType: "audio/wav" },
          ),
      ),
  });
  // Attached is enough: without a track, main is empty and has no height, and a wait for a visible
  // element would not end.
  await page.getByRole("main").waitFor({ state: "attached" });
  return { page, folder, close };
}

/** A tone that fades, in one channel at 48 kHz. */
export function fadingTone(seconds: number): Buffer {
  // Half a second gives 24,000 frames. At two bytes each, with the 44 bytes of the WAV header, the
  // file has 48,044 bytes.
  const frames = seconds * 48_000;
  const file = Buffer.alloc(44 + frames * 2);
  file.write("RIFF", 0);
  // The RIFF size leaves out the first eight bytes of the file: 48,036 for half a second.
  file.writeUInt32LE(36 + frames * 2, 4);
  file.write("WAVEfmt ", 8);
  file.writeUInt32LE(16, 16);
  // Format 1 is uncompressed PCM; the 1 that follows is the channel count.
  file.writeUInt16LE(1, 20);
  file.writeUInt16LE(1, 22);
  file.writeUInt32LE(48_000, 24);
  // Bytes per second: 48,000 frames of two bytes. It has to agree with the rate, the frame size
  // and the bit depth around it.
  file.writeUInt32LE(96_000, 28);
  file.writeUInt16LE(2, 32);
  file.writeUInt16LE(16, 34);
  file.write("data", 36);
  file.writeUInt32LE(frames * 2, 40);
  for (let frame = 0; frame < frames; frame++) {
    // A 220 Hz sine whose level falls in a straight line, from full at the first frame to nearly
    // nothing at the last.
    const level = Math.sin((frame / 48_000) * 220 * 2 * Math.PI) * (1 - frame / frames);
    // The peak of 30,000 stays below 32,767, the most a signed 16-bit sample holds; writeInt16LE
    // throws beyond that.
    file.writeInt16LE(Math.round(level * 30_000), 44 + frame * 2);
  }
  return file;
}
const SAMPLE = fadingTone(0.5);

const instrument = (id: string, displayName: string, category?: string) => ({
  id,
  displayName,
  category,
  samples: [{ path: `${id}/C4.wav`, noteName: "C4", midiNote: 60 }],
});

const MANIFEST = {
  version: 1,
  instruments: [
    instrument("GrandPiano", "Grand Piano", "piano"),
    instrument("UprightPiano", "Upright Piano", "piano"),
    instrument("FeltPiano", "Felt Piano", "piano"),
    instrument("HonkyTonk", "Honky-tonk Piano", "piano"),
    instrument("Harpsichord", "Harpsichord", "piano"),
    instrument("ChurchOrgan", "Church Organ", "organ"),
    instrument("Kora", "Kora", "harps"),
    instrument("RockKit", "Rock Kit", "percussion"),
    instrument("ElectronicDrumsKit", "Electronic Kit", "percussion"),
  ],
};
