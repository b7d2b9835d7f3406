/*
 * Asks the user through dialogs that come with the system, by running a program for each question:
 * osascript on macOS, PowerShell on Windows, zenity or kdialog elsewhere. The platform decides
 * once which implementation a caller gets. Each one turns the question into arguments or a script,
 * waits for the program to end, and reads its exit code and printed lines back into a button's
 * index or a list of paths. Undefined stands apart from a cancelled dialog: it means that this
 * question still has to be asked in another way.
 */
import type { MessageBox } from "../desktop.ts";
import type { FileQuestion } from "../page/frameMessages.ts";
import { hasProgram, type ProgramResult, powerShellText, runPowerShell, runProgram } from "./runProgram.ts";

/** The operating system's own dialogs; each answers undefined where the system has none that can ask this. */
export interface SystemDialogs {
  /**
   * The number is an index into `box.buttons`.
   */
  message(box: MessageBox): Promise<number | undefined>;
  /** No path when the user cancelled. */
  files(question: FileQuestion): Promise<string[] | undefined>;
}

/**
 * `has` is only asked once macOS and Windows are ruled out, and zenity wins where both programs
 * are installed.
 */
export function findSystemDialogs(platform: string = process.platform, has = hasProgram): SystemDialogs {
  if (platform === "darwin") return MAC;
  if (platform === "win32") return WINDOWS;
  if (has("zenity")) return ZENITY;
  if (has("kdialog")) return KDIALOG;
  return NO_SYSTEM_DIALOGS;
}

export const NO_SYSTEM_DIALOGS: SystemDialogs = { message: async () => undefined, files: async () => undefined };

const textOf = ({ message, detail }: MessageBox): string => (detail ? `${message}\n\n${detail}` : message);
/**
 * Dropping empty pieces removes the one after the last line break: "a\nb\n" gives two paths, and
 * no output gives an empty list.
 */
const linesOf = ({ output }: ProgramResult): string[] => output.split("\n").filter(Boolean);
/**
 * Without a cancel button the last one counts, so three buttons give 2. A cancel button of 0 is
 * kept, which `||` would lose.
 */
const cancelOf = ({ cancelButton, buttons }: MessageBox): number => cancelButton ?? buttons.length - 1;

/** A dialog that failed without having been seen must not count as an answer. */
function answered<Answer>(result: ProgramResult, answer: Answer, cancelled: Answer): Answer | undefined {
  if (result.code === 0) return answer;
  // Code 1 is how these programs report a cancelled dialog; any other code says that it may never
  // have been shown.
  return result.code === 1 ? cancelled : undefined;
}

const ZENITY: SystemDialogs = {
  async message(box) {
    // `--switch` takes away zenity's own buttons, so these are the only ones in the box.
    const extra = box.buttons.map((label) => `--extra-button=${label}`);
    const result = await runProgram("zenity", [
      "--question",
      "--switch",
      "--no-markup",
      `--title=${box.title ?? ""}`,
      `--text=${textOf(box)}`,
      ...extra,
    ]);
    // The chosen label comes with code 1, and so does a closed window, without one.
    const chosen = box.buttons.indexOf(result.output.trim());
    // With the buttons Save and Discard, the output "Discard\n" gives 1. Empty output is found
    // nowhere, gives -1 and so becomes the cancel button.
    return result.code > 1 ? undefined : chosen < 0 ? cancelOf(box) : chosen;
  },
  async files({ kind, title, button, folder, name, filters }) {
    const result = await runProgram("zenity", [
      "--file-selection",
      `--title=${title}`,
      `--filename=${folder}/${name}`,
      "--separator=\n",
      ...(kind === "folder" ? ["--directory"] : []),
      ...(kind === "files" ? ["--multiple"] : []),
      ...(kind === "save" ? ["--save", "--confirm-overwrite"] : []),
      ...(button ? [`--ok-label=${button}`] : []),
      ...filters.map(({ name: label, extensions }) => `--file-filter=${label} | ${patterns(extensions)}`),
    ]);
    return answered(result, linesOf(result), []);
  },
};

const KDIALOG: SystemDialogs = {
  async message(box) {
    // kdialog has three slots for buttons, so a longer list is left to someone else.
    const [yes, no, cancel] = box.buttons;
    if (box.buttons.length > 3) return undefined;
    const title = ["--title", box.title ?? ""];
    // A box with one button has one possible answer, so closing it counts as 0 too.
    if (!no) {
      const kind = box.type === "error" ? "--error" : "--msgbox";
      return answered(await runProgram("kdialog", [...title, kind, textOf(box)]), 0, 0);
    }
    const labels = ["--yes-label", yes, "--no-label", no, ...(cancel ? ["--cancel-label", cancel] : [])];
    const kind = cancel ? "--warningyesnocancel" : "--warningyesno";
    const { code } = await runProgram("kdialog", [...title, ...labels, kind, textOf(box)]);
    // kdialog ends with 0 for yes, 1 for no and 2 for cancel, which is also the order in which the
    // labels were handed out, so the code is the index.
    return code <= 2 ? code : undefined;
  },
  async files({ kind, title, folder, name, filters }) {
    // "save" has no entry because it is told apart before this table is read.
    const question = { file: "--getopenfilename", files: "--getopenfilename", folder: "--getexistingdirectory" };
    const result = await runProgram("kdialog", [
      "--title",
      title,
      ...(kind === "files" ? ["--multiple", "--separate-output"] : []),
      kind === "save" ? "--getsavefilename" : question[kind],
      `${folder}/${name}`,
      ...(kind === "folder" ? [] : [filters.map((one) => `${one.name} (${patterns(one.extensions)})`).join("\n")]),
    ]);
    return answered(result, linesOf(result), []);
  },
};

const MAC: SystemDialogs = {
  async message(box) {
    if (box.buttons.length > 3) return undefined;
    // The texts arrive as arguments and are never pasted into the script, so quotes in a message
    // can't break it. Items 1 to 3 are title, text and default button; the labels follow from item
    // 4.
    const script = `on run argv
      set chosen to display dialog (item 2 of argv) with title (item 1 of argv) ¬
        buttons (items 4 thru -1 of argv) default button ((item 3 of argv) as integer)
      return button returned of chosen
    end run`;
    // AppleScript counts from 1, so button 0 is passed as "1".
    const shown = String((box.defaultButton ?? 0) + 1);
    const result = await runProgram("osascript", ["-e", script, box.title ?? "", textOf(box), shown, ...box.buttons]);
    // osascript ends its output with one line break, and only that is cut off before the label is
    // looked up. A cancelled dialog is an error to the script, which ends it with code 1.
    return answered(result, box.buttons.indexOf(result.output.replace(/\n$/, "")), cancelOf(box));
  },
  async files({ kind, title, folder, name, filters }) {
    // "*" is no file type to macOS; if nothing else is left, the choice isn't limited by type.
    const types = filters.flatMap(({ extensions }) => extensions).filter((extension) => extension !== "*");
    const choice = {
      file: types.length ? "choose file of type (items 4 thru -1 of argv)" : "choose file",
      files: `choose file${types.length ? " of type (items 4 thru -1 of argv)" : ""} with multiple selections allowed`,
      folder: "choose folder",
      save: "choose file name default name (item 3 of argv)",
    };
    // A single choice is no list, so it is wrapped in one and the same loop prints one path per
    // line for every kind.
    const script = `on run argv
      set chosen to ${choice[kind]} with prompt (item 1 of argv) default location (POSIX file (item 2 of argv))
      if class of chosen is not list then set chosen to {chosen}
      set answer to ""
      repeat with one in chosen
        set answer to answer & POSIX path of one & linefeed
      end repeat
      return answer
    end run`;
    // The name is passed even where the script has no use for it, because the types are expected
    // from item 4 on.
    const result = await runProgram("osascript", ["-e", script, title, folder, name, ...types]);
    return answered(result, linesOf(result), []);
  },
};

/** Without an owner in front of all else, a dialog may open behind the studio. */
const POWER_SHELL_OWNER = `Add-Type -AssemblyName System.Windows.Forms
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }`;

const WINDOWS: SystemDialogs = {
  async message(box) {
    // The system's box has its own button texts; one that says more than "OK" is drawn instead.
    if (box.buttons.length > 1) return undefined;
    const icon = { none: "None", info: "Information", warning: "Warning", error: "Error", question: "Question" };
    const words = [textOf(box), box.title ?? ""].map(powerShellText).join(", ");
    const result = await runPowerShell(
      `${POWER_SHELL_OWNER}\n[void][Windows.Forms.MessageBox]::Show($owner, ${words}, 'OK', '${icon[box.type]}')`,
    );
    // With a single OK there is nothing to cancel, so code 1 can only be a script that failed.
    return answered(result, 0, undefined);
  },
  async files({ kind, title, folder, name, filters }) {
    // Windows wants names and patterns in turn, as in `Images|*.png;*.jpg|All|*`.
    const filter = filters.map((one) => `${one.name}|${patterns(one.extensions, ";")}`).join("|");
    const type = {
      file: "OpenFileDialog",
      files: "OpenFileDialog",
      folder: "FolderBrowserDialog",
      save: "SaveFileDialog",
    };
    // The folder dialog has other properties than the two file dialogs, and setting one that it
    // lacks would fail.
    const settings =
      kind === "folder"
        ? `$dialog.Description = ${powerShellText(title)}\n$dialog.SelectedPath = ${powerShellText(folder)}`
        : `$dialog.Title = ${powerShellText(title)}\n$dialog.InitialDirectory = ${powerShellText(folder)}
$dialog.FileName = ${powerShellText(name)}\n$dialog.Filter = ${powerShellText(filter)}`;
    const result = await runPowerShell(`${POWER_SHELL_OWNER}
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$dialog = New-Object Windows.Forms.${type[kind]}
${settings}
${kind === "files" ? "$dialog.Multiselect = $true" : ""}
if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.${kind === "folder" ? "SelectedPath" : "FileNames"} }`);
    // A cancelled dialog prints nothing and still ends with 0, which gives the empty list; code 1
    // is a failure here, unlike in `answered`. Windows ends lines with "\r\n", so the "\r" left by
    // the split has to go from each path.
    return result.code === 0 ? linesOf(result).map((line) => line.replace(/\r$/, "")) : undefined;
  },
};

/**
 * For example, "png" and "*" become `*.png *`.
 */
const patterns = (extensions: string[], separator = " "): string =>
  extensions.map((extension) => (extension === "*" ? "*" : `*.${extension}`)).join(separator);
