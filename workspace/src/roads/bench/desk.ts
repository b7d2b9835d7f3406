import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { type ModelStep, startSongModel } from "@corvane/chat/tools/testing";
import Database from "better-sqlite3";
import type { Locator } from "playwright-core";
import { type StartedStudio, startStudio } from "../testing/startStudio.ts";

const SETTLED_MS = 250;
const UNDONE_MS = 5000;
const TURN_MS = 120_000;
const ANSWERED_MS = 30_000;

/** The studio, the one who works in it, and what its store holds. */
export interface Desk extends StartedStudio {
  readonly chance: Chance;
  button(name: string | RegExp): Locator;
  /** Has the model answer as scripted, and waits for its last words. */
  ask(text: string, steps: readonly ModelStep[], answer: string): Promise<void>;
  /** An edit that never reaches the store is lost. */
  edit(what: string, act: () => Promise<unknown>): Promise<void>;
  /** What comes after this; the same when nothing comes. */
  next(before: string): Promise<string>;
  /** All that a musician would miss, once nothing is on its way any more. */
  kept(): Promise<string>;
  edits: number;
  stop(): void;
}

type Chance = ReturnType<typeof startChance>;

/** The same seed leads to the same hour, as far as the machine lets it. */
function startChance(seed: number) {
  let state = seed;
  const next = () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
  return {
    between: (least: number, most: number) => least + Math.floor(next() * (most - least + 1)),
    of: <Item>(items: readonly Item[]): Item => items[Math.floor(next() * items.length)]!,
    happens: (share: number) => next() < share,
  };
}

export async function openDesk(seed: number): Promise<Desk> {
  const steps: ModelStep[] = [];
  const model = await startSongModel(steps);
  const environment = { RAVO_MODEL_BASE_URL: model.url, NODE_OPTIONS: "--inspect-port=0" };
  const started = await startStudio({ environment });
  const { page, studio, data } = started;
  page.setDefaultTimeout(ANSWERED_MS);
  page.on("dialog", (dialog) => dialog.accept());
  const store = new Database(join(data, "corvane-studio", "ravo-local.db"), { readonly: true });
  const button = (name: string | RegExp) => studio.getByRole("button", { name, exact: true });
  const changed = async (before: string, patience: number) => {
    for (const giveUpAt = Date.now() + patience; Date.now() < giveUpAt; await pause(20)) {
      const now = readProjects(store);
      if (now !== before) return now;
    }
    return before;
  };
  const desk: Desk = {
    ...started,
    chance: startChance(seed),
    button,
    edits: 0,
    async ask(text, script, answer) {
      steps.push(...script, () => answer);
      const answers = studio.getByText(answer, { exact: true });
      const before = await answers.count();
      await studio.getByRole("textbox", { name: "Message" }).click();
      await page.keyboard.type(text);
      await page.keyboard.press("Enter");
      await answers.nth(before).waitFor({ timeout: TURN_MS });
    },
    async edit(what, act) {
      const before = readProjects(store);
      await act();
      if ((await changed(before, ANSWERED_MS)) === before) throw new Error(`Lost: ${what}`);
      desk.edits += 1;
    },
    async next(before) {
      const now = await changed(before, UNDONE_MS);
      return now === before ? desk.kept() : now;
    },
    async kept() {
      for (let before = readProjects(store); ; ) {
        await pause(SETTLED_MS);
        // Answered after what the page asked for before it: on a busy machine, many an undo may still be on its way. The next
        // scene would meet what it takes back, such as a clip where there is to be none.
        await studio.evaluate("corvaneDesktop.getAppVersion()");
        const after = readProjects(store);
        if (after === before) return after;
        before = after;
      }
    },
    stop() {
      store.close();
      model.stop();
    },
  };
  return desk;
}

/** What was deleted comes back at the end. */
function inOrder(value: unknown): unknown {
  if (Array.isArray(value) && value[0]?.id) return value.toSorted((one, other) => one.id.localeCompare(other.id));
  return value && typeof value === "object" && !Array.isArray(value)
    ? Object.fromEntries(Object.entries(value).sort())
    : value;
}

const MIXER_AT_REST: Readonly<Record<string, unknown>> = { volume: 0.85, pan: 0, muted: false, solo: false };

/** What a removed effect and a removed lane leave behind. */
const AS_GOOD_AS_NOTHING = new Set(['{"enabled":false}', "[]", "null"]);

/** Without what only counts or dates the edits. A level that was never set is as good as one that was set back. */
function readProjects(store: Database.Database): string {
  const rows = store
    .prepare<[], string>(
      `SELECT working_snapshot_json FROM project_state JOIN local_project_catalog USING (project_id)
       WHERE archived_at IS NULL ORDER BY project_id`,
    )
    .pluck()
    .all();
  const counters = new Set(["revision", "version", "updatedAt"]);
  const withoutCounters = (key: string, value: unknown) =>
    counters.has(key) || value === MIXER_AT_REST[key] || AS_GOOD_AS_NOTHING.has(JSON.stringify(value))
      ? undefined
      : inOrder(value);
  return rows.map((row) => JSON.stringify(JSON.parse(row, withoutCounters))).join("\n");
}
