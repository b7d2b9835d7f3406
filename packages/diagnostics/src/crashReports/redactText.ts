export interface RedactionOptions {
  redactEmails?: boolean;
  /**
   * The user's own folders, wherever they are known: a rule for paths in general must stop at a blank, and would leave
   * half of a name such as "Jane Doe".
   */
  privateFolders?: readonly string[];
}

const PATH = "<path>";
const SECRET = "<redacted>";

const PATH_END = "\\s\"'`<>()[\\]{},";
const FILE_URL = new RegExp(`\\bfile://[^${PATH_END}]*`, "gi");
const WINDOWS_PATH = new RegExp(`\\b[A-Za-z]:(?:\\\\{1,2}[^\\\\${PATH_END}]+)+`, "g");
const POSIX_PATH = new RegExp(
  `/(?:Users|home|tmp|var|opt|private|Applications|Library|Volumes|usr|etc)(?:/[^${PATH_END}]*)?`,
  "g",
);
const SECRET_PARAMETER =
  /([?#&](?:token|access_token|refresh_token|x-refresh-token|x-device-id|code|key|password|secret|authorization)=)[^&#\s]+/gi;
/** Every web token opens with these three letters. One that was cut short still shows whose it is, so it goes too. */
const WEB_TOKEN = /\beyJ[\w-]*(?:[.…][\w-]+)*/g;
/** Looks behind so that a long run of letters without an "@" is read only once. */
const EMAIL = /(?<![A-Za-z0-9._%+-])[A-Za-z0-9._%+-]+@[A-Za-z0-9.-]+\.[A-Za-z]{2,}/g;

/** Takes paths and secrets out of a line of a log. */
export function redactSupportLogText(text: string, { privateFolders = [] }: RedactionOptions = {}): string {
  return withoutFolders(text, privateFolders)
    .replace(FILE_URL, PATH)
    .replace(WINDOWS_PATH, PATH)
    .replace(POSIX_PATH, PATH)
    .replace(SECRET_PARAMETER, `$1${SECRET}`)
    .replace(WEB_TOKEN, SECRET);
}

export function redactText(text: string, options: RedactionOptions = {}): string {
  const redacted = redactSupportLogText(text, options);
  return options.redactEmails ? redacted.replace(EMAIL, "<email>") : redacted;
}

/** Redacts every text in a value, however deep. A value that contains itself is cut where it begins again. */
export function redactUnknown(value: unknown, options: RedactionOptions = {}): unknown {
  const copies = new Map<object, unknown>();
  const redact = (part: unknown): unknown => {
    if (typeof part === "string") return redactText(part, options);
    if (typeof part !== "object" || part === null) return part;
    if (copies.has(part)) return copies.get(part);
    copies.set(part, "<circular>");
    const copy = Array.isArray(part)
      ? part.map(redact)
      : Object.fromEntries(Object.entries(part).map(([key, member]) => [key, redact(member)]));
    copies.set(part, copy);
    return copy;
  };
  return redact(value);
}

/** The user-data folder often lies in the home folder, so the longer one has to go first. */
function withoutFolders(text: string, folders: readonly string[]): string {
  const patterns = folders.toSorted((a, b) => b.length - a.length).flatMap(folderPattern);
  if (patterns.length === 0) return text;
  return text.replace(new RegExp(`(?:file://)?(?:${patterns.join("|")})[^${PATH_END}]*`, "gi"), PATH);
}

/**
 * Matches the folder however its separators are written: doubled in a quoted text, turned round in an address. A text
 * that was cut may end in the middle of it; from the first blank on, the rule for paths in general wouldn't see that.
 */
function folderPattern(folder: string): string[] {
  const isRoot = /^(?:[a-z]:)?[\\/]*$/i.test(folder);
  if (isRoot) return [];
  const parts = folder.replace(/[\\/]+$/, "").match(/[\\/]+|\s+|[^\\/\s]/g) ?? [];
  const patterns = parts.map((part) => {
    if (/[\\/]/.test(part)) return "[\\\\/]{1,4}";
    return /\s/.test(part) ? "\\s+" : part.replace(/[.*+?^${}()|[\]]/, "\\$&");
  });
  const blank = patterns.includes("\\s+") ? patterns.indexOf("\\s+") : patterns.length;
  const rest = patterns.slice(blank).reduceRight((after, pattern) => `(?:${pattern}${after}|$)`, "");
  return [`[\\\\/]{0,4}${patterns.slice(0, blank).join("")}${rest}`];
}
