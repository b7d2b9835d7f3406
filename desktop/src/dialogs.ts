import { lstat, mkdir, readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, extname, isAbsolute, join, resolve } from "node:path";
import type { DesktopDialogs, DesktopWindow, MessageBox } from "./desktop.ts";
import type { FileQuestion, FolderListing, FolderPlace, SaveTarget } from "./page/frameMessages.ts";
import type { PageConnection } from "./page/pageConnection.ts";
import { userFolder } from "./system/places.ts";
import type { SystemDialogs } from "./system/systemDialogs.ts";

/** What a test answers in the place of a person. An undefined answer leaves the dialog to the person. */
export type DialogAnswerer = (question: { message: MessageBox } | { files: FileQuestion }) => unknown;

interface DialogSurroundings {
  answer?: DialogAnswerer;
  system(): SystemDialogs;
  home: string;
  /** The frame of that window, else of any; none when no page is shown. */
  connectionFor(window?: DesktopWindow | null): PageConnection | undefined;
  /** Shows the box in a small window of its own; undefined when none can be opened. */
  askInOwnWindow(box: MessageBox, withdrawn?: AbortSignal): Promise<number | undefined>;
}

export function createDialogs(around: DialogSurroundings): DesktopDialogs {
  async function message(box: MessageBox, window?: DesktopWindow | null, withdrawn?: AbortSignal): Promise<number> {
    const answer = await around.answer?.({ message: box });
    if (typeof answer === "number") return answer;
    const chosen =
      (await around
        .connectionFor(window)
        ?.askFrame("ask-message", box)
        .catch(() => undefined)) ??
      (await around.askInOwnWindow(box, withdrawn)) ??
      (await around.system().message(box));
    if (typeof chosen === "number") return chosen;
    const choices = box.buttons.map((button) => `“${button}”`).join(", ");
    const wayOn = `No window can be opened here to choose (${choices}). Start again where one can.`;
    const texts = [box.title, box.message, box.detail, box.buttons.length > 1 && wayOn];
    console.error([...new Set(texts)].filter(Boolean).join("\n\n"));
    return box.cancelButton ?? box.buttons.length - 1;
  }

  async function files(question: FileQuestion, window?: DesktopWindow | null): Promise<string[]> {
    const answer = await around.answer?.({ files: question });
    if (Array.isArray(answer)) return answer;
    const chosen =
      (await systemFiles(question, window)) ??
      (await around
        .connectionFor(window)
        ?.askFrame("ask-files", question)
        .catch(() => []));
    if (!Array.isArray(chosen)) throw new Error("There is no window to choose a file in.");
    return chosen;
  }

  /** These dialogs ask before they replace a file, but not always the one that the name with its extension means. */
  async function systemFiles(question: FileQuestion, window?: DesktopWindow | null): Promise<string[] | undefined> {
    const chosen = await around.system().files(question);
    if (question.kind !== "save" || !chosen?.[0]) return chosen;
    const extensions = question.filters.flatMap((filter) => filter.extensions);
    const refuse = (error: Error) => message({ type: "error", message: error.message, buttons: ["OK"] }, window);
    const target = await saveTarget(dirname(chosen[0]), basename(chosen[0]), extensions).catch(refuse);
    if (typeof target === "number") return systemFiles(question, window);
    const isOther = target.path !== chosen[0];
    if (isOther && target.replacing && (await message(target.replacing, window)) !== 0)
      return systemFiles(question, window);
    return [target.path];
  }

  return {
    message,
    error: async (title, text) =>
      void (await message({ type: "error", title, message: title, detail: text, buttons: ["OK"] })),
    openFiles: async ({ title, button, startPath, filters = [], kind, canCreateFolder = false }, window) => {
      const { folder, rest } = await startPlace(startPath, around.home);
      return files({ kind, title, button, folder, name: basename(rest), filters, canCreateFolder }, window);
    },
    async saveFile({ title, button, startPath, filters = [] }, window) {
      const { folder, rest } = await startPlace(startPath, around.home);
      const question = {
        kind: "save",
        title,
        button,
        folder,
        name: basename(rest),
        filters,
        canCreateFolder: true,
      } as const;
      return (await files(question, window))[0] ?? null;
    },
  };
}

/** The nearest folder that exists, and what of the path lies below it. */
async function startPlace(path: string | undefined, home: string): Promise<{ folder: string; rest: string }> {
  let folder = path && isAbsolute(path) ? path : home;
  while (!(await isFolder(folder)) && dirname(folder) !== folder) folder = dirname(folder);
  return { folder, rest: path?.startsWith(folder) ? path.slice(folder.length) : "" };
}

const isFolder = async (path: string): Promise<boolean> => {
  try {
    return (await stat(path)).isDirectory();
  } catch {
    return false;
  }
};

const FOLDER_FAULTS: Record<string, string | undefined> = {
  ENOENT: "There is no such file or folder.",
  EACCES: "You may not open this folder.",
};

const CREATION_FAULTS: Record<string, string | undefined> = {
  EEXIST: "There is already a file or folder with this name.",
  EACCES: "You may not make a folder here.",
  EPERM: "You may not make a folder here.",
  EROFS: "You may not make a folder here.",
  ENAMETOOLONG: "This name is too long.",
  ENOSPC: "The disk is full.",
};

function wayTo(folder: string): FolderPlace[] {
  const above = dirname(folder);
  if (folder === homedir()) return [{ name: "Home", path: folder }];
  if (above === folder) return [{ name: folder, path: folder }];
  return [...wayTo(above), { name: basename(folder), path: folder }];
}

async function userPlaces(): Promise<FolderPlace[]> {
  const places = [
    { name: "Home", path: homedir() },
    { name: "Desktop", path: userFolder("desktop") },
    { name: "Documents", path: userFolder("documents") },
    { name: "Downloads", path: userFolder("downloads") },
    { name: "Music", path: userFolder("music") },
  ];
  const areThere = await Promise.all(places.map(({ path }) => isFolder(path)));
  return places.filter((_, index) => areThere[index]);
}

/** What the drawn file dialog wants to know, by channel. */
export const FOLDER_REQUESTS = {
  /**
   * The path may be a file's, and begin in the folder that is shown or at "~". With one of the given extensions, the file
   * needn't be there yet.
   */
  async "list-folder"(path: string, shown = "/", newFileExtensions: string[] = []): Promise<FolderListing> {
    const target = resolve(shown, path.replace(/^~(?=$|[/\\])/, homedir()));
    const isFile = await stat(target).then(
      (found) => !found.isDirectory(),
      () => hasExtension(target, newFileExtensions),
    );
    const folder = isFile ? dirname(target) : target;
    const found = await readdir(folder, { withFileTypes: true }).catch(({ code }) => {
      // Names from older systems can have letters in an encoding of their own: such folders are listed, but not found.
      if (code === "ENOENT" && folder.includes("\uFFFD")) {
        throw new Error("Its name has letters that can’t be read here. Rename the folder, then open it.");
      }
      throw new Error(FOLDER_FAULTS[code] ?? "This folder can’t be opened.");
    });
    const entries = await Promise.all(
      found
        .filter(({ name }) => !name.startsWith("."))
        .map(async (entry) => {
          const full = join(folder, entry.name);
          const about = await stat(full).catch(() => undefined);
          return {
            name: entry.name,
            path: full,
            isFolder: about?.isDirectory() ?? entry.isDirectory(),
            size: about?.size,
            changedAt: about?.mtimeMs,
          };
        }),
    );
    entries.sort((one, other) => Number(other.isFolder) - Number(one.isFolder) || one.name.localeCompare(other.name));
    return {
      path: folder,
      way: wayTo(folder),
      places: await userPlaces(),
      entries,
      ...(isFile && { chosen: target }),
    };
  },
  async "create-folder"(parent: string, name: string): Promise<string> {
    refuseSlashes(name);
    const folder = join(parent, basename(name));
    await mkdir(folder).catch(({ code }) => {
      throw new Error(CREATION_FAULTS[code] ?? "This folder can’t be made.");
    });
    return folder;
  },
  "save-target": saveTarget,
};

/** The first extension is added to a name that has none of them. With a file of that name, there is a question to ask. */
async function saveTarget(folder: string, name: string, extensions: string[]): Promise<SaveTarget> {
  refuseSlashes(name);
  const known = extensions.filter((extension) => extension !== "*");
  const isWhole = known.length === 0 || hasExtension(name, known);
  const path = join(folder, basename(isWhole ? name : `${name}.${known[0]}`));
  const replacing: MessageBox = {
    type: "warning",
    message: `Replace “${basename(path)}”?`,
    detail: `There is already a file with this name in ${wayTo(folder).at(-1)!.name}. It would be lost.`,
    buttons: ["Replace", "Keep file"],
    defaultButton: 1,
  };
  const found = await lstat(path).catch(() => undefined);
  if (found && !found.isFile()) {
    throw new Error(`“${basename(path)}” is a folder or a link, and can’t be replaced. Choose another name.`);
  }
  return found ? { path, replacing } : { path };
}

const hasExtension = (path: string, extensions: string[]): boolean =>
  extensions.includes(extname(path).slice(1).toLowerCase());

/** What stands before one would be left out of the name without a word. */
function refuseSlashes(name: string): void {
  const sign = /[/\\]/.exec(name)?.[0];
  if (sign && basename(name) !== name) throw new Error(`A name can’t have a “${sign}” in it.`);
}
