// An hour of a musician's work, by mouse and keyboard: node hourOfWork.ts [minutes] [seed] [folder for pictures].
// Memory has to stay flat, no log may hold an error, and no edit may be lost. It says so every minute.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { endStudios } from "../testing/startStudio.ts";
import { openDesk } from "./desk.ts";
import { type Measures, startMeasuring } from "./measures.ts";
import { comeBack, compareWithScreen, SCENES, showTune, writeSong } from "./scenes.ts";

const MINUTE_MS = 60_000;
const COMPARED_EVERY = 10;
const MOST_TEXT = 500;
const MOST_GROWTH = 1.1;
/** It comes to an end with the program that is compiled. */
const MOST_GROWTH_OF_CODE = 1.5;
/**
 * Each export has threads of its own in the audio host. The C library keeps what they gave back, and by and by more of it,
 * until it has as much as the host ever needs at once.
 */
const MOST_GROWTH_OF_HOST = 1.3;
/** Caches and the history of undo fill in the beginning. */
const WARM_MINUTES = 5;
const COMPARED_MINUTES = 3;

const [minutes = "60", seed = String(Date.now() % 100_000), pictures] = process.argv.slice(2);
console.log(`${minutes} minutes with the seed ${seed}`);

const finds = new Map<string, number>();
function find(text: string): void {
  const count = (finds.get(text) ?? 0) + 1;
  finds.set(text, count);
  if (count === 1) console.log(`${new Date().toISOString().slice(11, 19)} ${text}`);
}

// Whatever happens, no studio stays behind.
for (const event of ["uncaughtException", "SIGINT", "SIGTERM"]) {
  process.on(event, async (reason) => {
    console.error(reason);
    await endStudios();
    process.exit(1);
  });
}
const desk = await openDesk(Number(seed));
desk.page.on("pageerror", (error) => find(`page: ${error.stack}`));
desk.page.on("console", (message) => {
  if (["error", "warning"].includes(message.type()))
    find(`console: ${message.text()} ${withoutIds(message.location().url)}`);
});
await writeSong(desk);
const measure = await startMeasuring(desk);
const log = join(desk.data, "corvane-studio", "logs", "studio.ndjson");
let [outputRead, logRead] = [desk.output().length, 0];
const measured: Measures[] = [];
const choices = SCENES.flatMap(({ play, often }) => Array<typeof play>(often).fill(play));
const began = Date.now();
let song = await desk.kept();
const durations = new Map<string, number[]>();

for (let minute = 0; minute < Number(minutes); ) {
  const play = desk.chance.of(choices);
  const editsBefore = desk.edits;
  const startedAt = Date.now();
  try {
    await play(desk);
    durations.set(play.name, [...(durations.get(play.name) ?? []), Date.now() - startedAt]);
  } catch (error) {
    await picture(play.name);
    find(`${play.name}: ${(error as Error).message.slice(0, MOST_TEXT)}`);
  }
  try {
    if (!(await comeBack(desk, song, desk.edits - editsBefore))) {
      await picture(`${play.name}-back`);
      const now = await desk.kept();
      find(`${play.name} has left something behind:\n${differences(song, now)}`);
      song = now;
    }
  } catch (error) {
    await picture(`${play.name}-back`);
    find(`After ${play.name}: ${(error as Error).message}`);
  }
  readLogs();
  if (Date.now() - began < (minute + 1) * MINUTE_MS) continue;
  minute = Math.floor((Date.now() - began) / MINUTE_MS);
  await showTune(desk).catch((error: Error) => find(`Before measuring: ${error.message}`));
  measured.push(await measure());
  if (minute % COMPARED_EVERY === 0) {
    const difference = await compareWithScreen(desk, song).catch((error: Error) => error.message);
    if (difference) find(difference);
  }
  console.log(`${minute} min, ${desk.edits} edits: ${describe(measured.at(-1)!)}`);
}

// The browser keeps the screen of the last drag until the next one, and more like that: it isn't there each minute.
const least = (part: Measures[], name: string) => Math.min(...part.map((measures) => measures[name]!));
const warm = measured.slice(Math.min(WARM_MINUTES, measured.length) - 1);
const mostGrowth = {
  pageHeap: MOST_GROWTH,
  pageNodes: MOST_GROWTH,
  pageListeners: MOST_GROWTH,
  mainHeap: MOST_GROWTH,
  mainResident: MOST_GROWTH,
  hostResident: MOST_GROWTH_OF_HOST,
  pageCode: MOST_GROWTH_OF_CODE,
  mainCode: MOST_GROWTH_OF_CODE,
};
for (const [name, growth] of Object.entries(mostGrowth)) {
  const settled = least(warm.slice(0, COMPARED_MINUTES), name);
  const last = least(warm.slice(-COMPARED_MINUTES), name);
  if (last > growth * settled) find(`${name} has grown from ${settled} to ${last}`);
}
for (const [name, all] of durations) {
  const middle = (part: number[]) => part.toSorted((one, other) => one - other)[part.length >> 1];
  const half = all.length >> 1;
  console.log(`${name}: ${all.length} times, ${middle(all.slice(0, half))} ms, later ${middle(all.slice(half))} ms`);
}
console.log(
  finds.size ? `\nFinds:\n${[...finds].map(([text, count]) => `${count} × ${text}`).join("\n")}` : "No finds.",
);
desk.stop();
await endStudios();
process.exit(finds.size ? 1 : 0);

function readLogs(): void {
  const said = desk.output().slice(outputRead);
  outputRead += said.length;
  for (const line of said.split("\n")) {
    if (line && !/Debugger|For help, see|\[info\]|Starting inspector/.test(line)) find(`output: ${line}`);
  }
  const all = readFileSync(log, "utf8");
  // A full log begins anew.
  const written = all.slice(all.length < logRead ? 0 : logRead);
  logRead = all.length;
  for (const line of written.split("\n")) if (/"level":"(warn|error|fatal)/.test(line)) find(`log: ${whatOf(line)}`);
}

function whatOf(line: string): string {
  const { event, level, attributes, error } = JSON.parse(line);
  return withoutIds(JSON.stringify({ event, level, attributes, error }));
}

/** So that the same fault counts as one. */
function withoutIds(text: string): string {
  return text.replace(/[0-9a-f-]{36}/g, "…").replace(/:\d{4,}\b/g, "");
}

async function picture(name: string): Promise<void> {
  if (pictures) await desk.page.screenshot({ path: join(pictures, `${name}-${Date.now() % 1_000_000}.png`) });
}

function describe(measures: Measures): string {
  return Object.entries(measures)
    .map(([name, value]) => `${name} ${Math.round(value * 10) / 10}`)
    .join(", ");
}

function differences(before: string, after: string): string {
  const [old, fresh] = [before, after].map((text) =>
    text.split("\n").flatMap((project) => [...linesOf(JSON.parse(project))]),
  );
  const missing = old!.filter((line) => !fresh!.includes(line)).map((line) => `- ${line}`);
  const added = fresh!.filter((line) => !old!.includes(line)).map((line) => `+ ${line}`);
  return [...missing, ...added].slice(0, 20).join("\n");
}

/** Each value with its way to it. */
function* linesOf(value: unknown, way = ""): Generator<string> {
  if (value === null || typeof value !== "object") yield `${way}: ${JSON.stringify(value)}`;
  else for (const [key, inner] of Object.entries(value)) yield* linesOf(inner, `${way} ${inner?.name ?? key}`);
}
