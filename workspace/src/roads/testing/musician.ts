import { join } from "node:path";
import Database from "better-sqlite3";
import type { StartedStudio } from "./startStudio.ts";

const ROLL_KEYS_WIDTH = 50;
const ROLL_BEATS = 16;

/** On a machine that has nothing: past the tour, into a project with one track. */
export async function beginProject({ studio, page }: StartedStudio): Promise<void> {
  await studio.getByRole("button", { name: "Skip tour" }).click();
  await page.keyboard.press("Control+n");
  await studio.getByRole("button", { name: /Create project/ }).click();
  await studio.getByRole("button", { name: "Init" }).waitFor();
}

/** Four bars from the song's start, as a double click in the empty lane makes them. */
export async function makeClip({ studio, page }: StartedStudio): Promise<void> {
  const lanes = (await studio.getByTestId("arrangement-drop-zone").boundingBox())!;
  await page.mouse.dblclick(lanes.x + 2, lanes.y + 30);
  await studio.getByRole("button", { name: "Draw" }).click();
}

/** One for each beat, each a key lower than the one before. */
export async function drawNotes({ studio, page }: StartedStudio, beats: readonly number[]): Promise<void> {
  const roll = (await studio.getByTestId("studio-piano-roll").boundingBox())!;
  const beatWidth = (roll.width - ROLL_KEYS_WIDTH) / ROLL_BEATS;
  for (const beat of beats) {
    await page.mouse.click(roll.x + ROLL_KEYS_WIDTH + (beat + 0.5) * beatWidth, roll.y + 60 + beat * 16);
  }
}

interface KeptClip {
  readonly name: string;
  readonly startBeat: number;
  readonly lengthBeats: number;
  readonly ravoscript: string;
}

/**
 * What the store holds of the only project's clips, read while the studio runs or after it has ended. "confirmed": of a
 * published project, what the service has accepted.
 */
export function keptClips(data: string, state: "working" | "confirmed" = "working"): readonly KeptClip[] {
  const store = new Database(join(data, "corvane-studio", "ravo-local.db"), { readonly: true });
  try {
    const query = store.prepare<[], { snapshot: string }>(
      `SELECT ${state}_snapshot_json AS snapshot FROM project_state`,
    );
    const [{ snapshot }] = query.all();
    const { clips } = JSON.parse(snapshot) as { clips: readonly KeptClip[] };
    return clips.map(({ name, startBeat, lengthBeats, ravoscript }) => ({ name, startBeat, lengthBeats, ravoscript }));
  } finally {
    store.close();
  }
}

/** A line a note. */
export const keptNotes = (data: string): readonly string[] =>
  keptClips(data).flatMap(({ ravoscript }) => ravoscript.split("\n").filter(Boolean));
