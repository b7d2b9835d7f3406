// Writes "licenses/THIRD_PARTY_NOTICES.txt": what the studio is made with, and the licences of all that.
// Run it after the packages have changed: `node scripts/makeNotices.ts`.
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

const ROOT = join(import.meta.dirname, "..");
const NOTICES = join(ROOT, "licenses", "THIRD_PARTY_NOTICES.txt");
/** Its shapes stand in the studio's own code, with their licence at the top. */
const ICONS = join(ROOT, "page", "src", "ui", "iconShapes.ts");

const LICENCE_FILE = /(licen[cs]e|copying|notice|\.copyright$)/i;
const CODE_FILE = /\.(json|[cm]?[jt]s)$/i;
const LINE = "-".repeat(80);

interface LockedPackage {
  readonly version?: string;
  readonly license?: string;
  readonly link?: boolean;
  readonly dev?: boolean;
  readonly devOptional?: boolean;
  readonly os?: readonly string[];
  readonly cpu?: readonly string[];
}

interface Notice {
  readonly name: string;
  readonly text: string;
}

/** The same on every machine: a package's parts for single systems have the licence of the package. */
function makeNotices(): string {
  const { packages } = JSON.parse(readFileSync(join(ROOT, "package-lock.json"), "utf8"));
  const used = Object.entries<LockedPackage>(packages).filter(
    ([path, { link, dev, devOptional, os, cpu }]) =>
      path.includes("node_modules/") && !link && !dev && !devOptional && !os && !cpu,
  );
  const notices = [...used.map(([path, locked]) => packageNotice(path, locked)), iconsNotice()];
  const namesByText = Map.groupBy(notices.toSorted(byName), ({ text }) => text);
  const sections = Array.from(namesByText, ([text, sharing]) => {
    const names = new Set(sharing.map(({ name }) => name));
    return `${LINE}\n${[...names].join("\n")}\n${LINE}\n\n${text}\n`;
  });
  return `Corvane Studio is made with the work of many others. These are their notices and licences.\n\n${sections.join("\n")}`;
}

const byName = (one: Notice, other: Notice): number => (one.name < other.name ? -1 : one.name > other.name ? 1 : 0);

function packageNotice(path: string, { version, license }: LockedPackage): Notice {
  const folder = join(ROOT, path);
  const name = `${path.slice(path.lastIndexOf("node_modules/") + "node_modules/".length)} ${version}`;
  const texts = readdirSync(folder, { withFileTypes: true })
    .filter((file) => file.isFile() && LICENCE_FILE.test(file.name) && !CODE_FILE.test(file.name))
    .map((file) => file.name)
    .sort()
    .map((file) => tidy(readFileSync(join(folder, file), "utf8")));
  return { name, text: texts.join("\n\n") || `Licence: ${license}. The package comes without its text.` };
}

function iconsNotice(): Notice {
  const lines = readFileSync(ICONS, "utf8").split("\n");
  const comment = lines.slice(
    0,
    lines.findIndex((line) => !line.startsWith("//")),
  );
  return { name: "Lucide icons", text: tidy(comment.map((line) => line.replace(/^\/\/ ?/, "")).join("\n")) };
}

const tidy = (text: string): string =>
  text
    .replace(/^\uFEFF/, "")
    .replace(/\r\n?/g, "\n")
    .replace(/[ \t]+$/gm, "")
    .trim();

/** Whether the file says what the packages say now. */
export const areNoticesCurrent = (): boolean => readFileSync(NOTICES, "utf8").replace(/\r\n/g, "\n") === makeNotices();

if (import.meta.main) {
  mkdirSync(dirname(NOTICES), { recursive: true });
  writeFileSync(NOTICES, makeNotices());
}
