/*
 * Asks the user for an export folder or file and turns the picked path into a trusted destination.
 * Suggested names are cleaned before a dialog opens, and the path that comes back goes through
 * adoption, which refuses what can't be used. Cancelling gives null, whereas a dialog that fails
 * is logged and thrown as a destination error. Wrapping the dialogs to follow links is a separate
 * step, which has to be done before they are handed to the chooser.
 */
import { realpath } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { DesktopDialogs, FileFilter } from "@corvane/desktop";
import { statusAt } from "./exactFile.ts";
import { ExportDestinationError, reportTrustedExportError } from "./exportErrors.ts";
import { sanitizeExportDisplayName } from "./exportNames.ts";
import { TrustedExportDestination } from "./trustedExportDestination.ts";

interface DirectoryChooserOptions {
  title?: string;
  buttonLabel?: string;
  defaultFolderName?: string;
  /** Where the dialog begins. */
  documentsPath?: string;
}

interface FileChooserOptions {
  title?: string;
  buttonLabel?: string;
  defaultFileName: string;
  filters?: FileFilter[];
  documentsPath?: string;
}

/** Asks the user where to. The answer is null when they have thought better of it. */
export interface ExportDestinationChooser {
  chooseDirectory(options: DirectoryChooserOptions): Promise<TrustedExportDestination | null>;
  chooseFile(options: FileChooserOptions): Promise<TrustedExportDestination | null>;
}

type Dialogs = Pick<DesktopDialogs, "openFiles" | "saveFile">;

/**
 * A folder of the user's may be a link, such as to another disk. These dialogs answer where it leads, since an export
 * refuses links.
 */
export function behindLinks(dialogs: Dialogs): Dialogs {
  return {
    // An empty answer stays empty, so cancelling passes through unchanged.
    openFiles: async (options) => Promise.all((await dialogs.openFiles(options)).map(behindLink)),
    async saveFile(options) {
      const path = await dialogs.saveFile(options);
      // With Music leading to /disk, /home/Music/Song.wav becomes /disk/Song.wav. The last name is
      // put back as it was: if the file itself is a link, it must still be seen as one and be
      // refused.
      return path && join(await behindLink(dirname(path)), basename(path));
    },
  };
}

/**
 * Looks at the last part of the path alone; a folder that merely lies below a link is returned as
 * it is. When the link leads nowhere, the link itself is returned and adoption has to judge it.
 */
async function behindLink(folder: string): Promise<string> {
  const isLink = (await statusAt(folder))?.isSymbolicLink();
  return isLink ? realpath(folder).catch(() => folder) : folder;
}

export function createDialogDestinationChooser(dialogs: Dialogs, documentsPath?: string): ExportDestinationChooser {
  return {
    // The options come last, so a documentsPath given with a single call wins over the chooser's
    // own.
    chooseDirectory: (options) => chooseExportDirectory(dialogs, { documentsPath, ...options }),
    chooseFile: (options) => chooseExportFile(dialogs, { documentsPath, ...options }),
  };
}

export async function chooseExportDirectory(
  dialogs: Dialogs,
  {
    title = "Choose export folder",
    buttonLabel = "Export Here",
    defaultFolderName,
    documentsPath,
  }: DirectoryChooserOptions,
): Promise<TrustedExportDestination | null> {
  const name = sanitizeExportDisplayName(defaultFolderName, "Corvane Export");
  // At most one folder is used. An empty answer leaves picked undefined, which ends as null below.
  const [picked] = await ask("directory-chooser", () =>
    dialogs.openFiles({
      title,
      button: buttonLabel,
      startPath: documentsPath === undefined ? undefined : join(documentsPath, name),
      kind: "folder",
      canCreateFolder: true,
    }),
  );
  return picked ? TrustedExportDestination.adoptUserSelectedPath(picked, "directory") : null;
}

export async function chooseExportFile(
  dialogs: Dialogs,
  { title = "Export file", buttonLabel = "Export", defaultFileName, filters, documentsPath }: FileChooserOptions,
): Promise<TrustedExportDestination | null> {
  const name = sanitizeExportDisplayName(defaultFileName, "export.bin");
  // Tested on the cleaned name, since that is the one the dialog would show.
  if (name.includes("..")) throw new ExportDestinationError("The default export file name is invalid.");
  // Without a documents folder the dialog still gets the bare file name, whereas the folder dialog
  // then gets no start at all.
  const picked = await ask("file-chooser", () =>
    dialogs.saveFile({
      title,
      button: buttonLabel,
      startPath: documentsPath === undefined ? name : join(documentsPath, name),
      filters,
    }),
  );
  // Adoption stands outside ask, so its errors keep their own message and code instead of being
  // reported as a failed dialog.
  return picked ? TrustedExportDestination.adoptUserSelectedPath(picked, "file") : null;
}

async function ask<Answer>(context: string, show: () => Promise<Answer>): Promise<Answer> {
  try {
    // The await matters: a promise returned as it is would reject outside this try, and the
    // failure would be neither logged nor wrapped.
    return await show();
  } catch (error) {
    reportTrustedExportError(context, error);
    throw new ExportDestinationError("The export destination could not be selected.", "invalid_path", error);
  }
}
