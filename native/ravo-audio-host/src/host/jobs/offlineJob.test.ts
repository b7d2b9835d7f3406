/*
 * Renders one long high note together with 132 low ones through offlineJob, and compares the level
 * of the high note before and among them. It would drop if the note had been ended early to make
 * room.
 */
import { expect, test } from "vitest";
import { levelAt } from "../../effects/testing/sound.ts";
import { renderOffline } from "../../engine/offline/renderOffline.ts";
import { planOf, synthNote, trackOf } from "../../engine/testing/plans.ts";
import { CONFIG, RATE } from "../../engine/testing/playing.ts";
import { offlineJob } from "./offlineJob.ts";

test("a file has each note to its end, also where more sound at once than can be played", async () => {
  const chords = Array.from({ length: 33 }, (_, index) =>
    trackOf(
      index + 2,
      [36, 40, 43, 47].map((pitch) => synthNote(pitch, 0.5, 3)),
    ),
  );
  const plan = planOf([trackOf(1, [synthNote(81, 0, 4)]), ...chords]);
  const sound: number[] = [];
  // Long enough for the second measurement, which ends at 1.2 s.
  const job = offlineJob({ config: CONFIG, durationSeconds: 1.5 }, plan, []);
  await renderOffline(job, ([left]) => void sound.push(...left), { threads: 0 });
  // Pitch 81 is 880 Hz, and the highest chord note is about 123 Hz, so this level follows the long
  // note.
  const [alone, among] = [0.05, 1].map((from) =>
    levelAt(Float32Array.from(sound), 880, RATE, from * RATE, (from + 0.2) * RATE),
  );
  expect(among / alone).toBeGreaterThan(0.5);
});
