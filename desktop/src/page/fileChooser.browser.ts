/*
 * Shows a dialog in which the user picks files, a folder or a place to save to, and resolves with
 * the chosen paths. The application reads the disk: it answers each request with a listing, and
 * the rows, the way and the places are drawn anew from the latest one. Opening a folder goes
 * through one function, which drops answers that come too late. The accept button first carries
 * out what is still being typed, then opens, takes or saves. An error lands in the alert line and
 * leaves the dialog open, so that only an accepted choice or a cancel settles the promise.
 */
import type { DocumentChannel } from "../channel/openChannel.browser.ts";
import { type FrameIcon, frameIcon } from "./frameIcons.browser.ts";
import type { FileQuestion, FolderListing, SaveTarget } from "./frameMessages.ts";
import { askMessage } from "./messageBox.browser.ts";
import { openOverPage } from "./openOverPage.browser.ts";

type Entry = FolderListing["entries"][number];

/**
 * Looked up by the text on a place's button; a place with any other name gets the plain folder.
 */
const PLACE_ICONS: Readonly<Record<string, FrameIcon>> = {
  Home: "house",
  Desktop: "monitor",
  Documents: "file-text",
  Downloads: "download",
  Music: "music",
};
const SOUND_FILE = /\.(wav|aiff?|flac|mp3|ogg|m4a)$/i;

/**
 * The buttons in the nav and in the footer are later told apart by their order alone, so moving
 * one here means changing where they are picked out.
 */
const LAYOUT = `<h1></h1>
  <nav aria-label="Folder"><button class="quiet" aria-label="Folder above" title="Folder above">${frameIcon("arrow-up", 16)}</button><span class="way"></span>
    <input aria-label="Path" autocomplete="off" hidden><button class="quiet">${frameIcon("plus")}New folder</button></nav>
  <div class="places"></div>
  <div class="files"><header><span>Name${frameIcon("chevron-up", 12)}</span><span>Size</span><span>Changed</span></header><p></p>
    <ul role="listbox" aria-label="Files" tabindex="-1"></ul></div>
  <footer><label>Name <input name="name" autocomplete="off"></label><span class="select"><select aria-label="File type"></select>${frameIcon("chevron-down", 12)}</span><p role="alert"></p>
    <button>Cancel</button><button class="primary"></button></footer>`;

/** Answers the chosen paths, none when the user cancelled. */
export function askForFiles(question: FileQuestion, channel: DocumentChannel): Promise<string[]> {
  const isSave = question.kind === "save";
  const wantsFolder = question.kind === "folder";
  const dialog = document.createElement("dialog");
  dialog.className = "file-chooser";
  dialog.innerHTML = LAYOUT;
  const part = <Part extends HTMLElement>(selector: string) => dialog.querySelector<Part>(selector)!;
  const [way, places, list, fault] = [part(".way"), part(".places"), part("ul"), part("[role=alert]")];
  const [pathField, nameField] = [part<HTMLInputElement>("nav input"), part<HTMLInputElement>("[name=name]")];
  const [up, newFolder] = dialog.querySelectorAll<HTMLButtonElement>("nav > button");
  const [cancel, accept] = dialog.querySelectorAll<HTMLButtonElement>("footer > button");
  // Titles and names are set as text or as a field's value, never as HTML, so markup in them stays
  // visible as typed.
  part("h1").textContent = question.title;
  accept.textContent = question.button ?? (isSave ? "Save" : "Open");
  part("label").hidden = !isSave;
  nameField.value = question.name;
  newFolder.hidden = !question.canCreateFolder && !isSave;

  // Stands in until the first answer, so that the path field and the first request already have a
  // folder to name.
  let listing: FolderListing = { path: question.folder, way: [], places: [], entries: [] };
  const types = [...question.filters];
  // An empty list of extensions lets every file through. The filters were copied above, so the
  // question itself stays unchanged.
  if (!isSave && types.length > 0) types.push({ name: "All files", extensions: [] });
  const typeField = part<HTMLSelectElement>("select");
  typeField.append(...types.map(({ name }) => new Option(name)));
  part(".select").hidden = types.length === 0 || wantsFolder;
  const extensions = () => (types[typeField.selectedIndex]?.extensions ?? []).map((one) => one.toLowerCase());
  // Folders stay visible under every filter, as they lead on to others, and so does the entry that
  // the application chose. With the extension "wav", "Take.WAV" is shown, since both sides are
  // compared in lower case.
  const isShown = ({ name, path, isFolder }: Entry) =>
    isFolder ||
    path === listing.chosen ||
    (!wantsFolder &&
      (extensions().length === 0 ||
        extensions().includes("*") ||
        extensions().some((one) => name.toLowerCase().endsWith(`.${one}`))));
  const selected = () => [...list.querySelectorAll<HTMLElement>("[aria-selected=true]")];

  function forgetFault() {
    fault.textContent = "";
    dialog.querySelector("[aria-invalid]")?.removeAttribute("aria-invalid");
  }
  // Never rejects, so callers may drop its promise. The field is looked up only after the failure,
  // because the work may have removed or hidden the one that was there before.
  async function attempt(work: () => Promise<unknown>, field?: () => HTMLInputElement) {
    try {
      forgetFault();
      await work();
    } catch (error) {
      fault.textContent = (error as Error).message;
      field?.().setAttribute("aria-invalid", "true");
    }
  }
  const isTypingPath = () => !pathField.hidden;
  const newFolderField = () => list.querySelector<HTMLInputElement>(".new-folder");
  /** Shows which text was refused, too. */
  const attemptTyped = (work: () => Promise<unknown>) =>
    attempt(work, () => newFolderField() ?? (pathField.hidden ? nameField : pathField));
  // Numbers of the latest request and of the one on display. If folder 1 is slow and folder 2
  // answers first, shown is 2, and the late answer 1 is dropped because 1 < 2.
  let [asked, shown] = [0, 0];
  async function open(path: string): Promise<void> {
    // Taken before the wait, as the user may open another folder or begin to type a path in the
    // meantime.
    const [request, left, wasTyping] = [++asked, listing.path, isTypingPath()];
    const newFiles = isSave ? extensions() : [];
    const answer = (await channel.invoke("desktop:list-folder", path, left, newFiles)) as FolderListing;
    // A slow folder, after one that was opened since: nothing that has waited for it goes on.
    if (request < shown) return new Promise(() => {});
    [listing, shown] = [answer, request];
    const goTo = (current?: string) => (one: { name: string; path: string }) => {
      const button = Object.assign(document.createElement("button"), { className: "quiet", textContent: one.name });
      if (one.path === current) button.setAttribute("aria-current", "true");
      button.onclick = () => void show(one.path);
      return button;
    };
    // Only the last four steps have room: of six, the third to the sixth are shown.
    way.replaceChildren(...listing.way.slice(-4).map(goTo(listing.path)));
    // Goes through a copy, because children is live: an arrow put before a button would push that
    // button on, to be met again without end.
    for (const next of [...way.children].slice(1))
      next.insertAdjacentHTML("beforebegin", frameIcon("chevron-right", 12));
    // The innermost place on the way is marked: inside Home and then Music, with both among the
    // places, it is Music.
    const placeAbove = listing.way.findLast((above) => listing.places.some(({ path }) => path === above.path));
    places.replaceChildren(...listing.places.map(goTo(placeAbove?.path)));
    for (const place of places.children)
      place.insertAdjacentHTML("afterbegin", frameIcon(PLACE_ICONS[place.textContent] ?? "folder"));
    up.disabled = listing.way.length < 2 && listing.path === listing.way[0]?.name;
    // The typed path has been reached, so the way comes back. After a failure this isn't run, and
    // the text stays there to be corrected.
    if (wasTyping) [pathField.hidden, way.hidden] = [true, false];
    // Who has begun to type a path while a slow folder was read goes on. Untouched, it would lead back to the folder before.
    else if (isTypingPath() && pathField.value === left) typePath();
    listEntries();
    const chosen = list.querySelector<HTMLElement>("[aria-selected=true]");
    // Keeps what follows the last slash of either kind, so "/songs/a.mid" gives "a.mid".
    if (isSave && listing.chosen) nameField.value = listing.chosen.replace(/^.*[/\\]/, "");
    chosen?.scrollIntoView({ block: "nearest" });
    refresh();
  }
  // Draws the rows from the listing at hand, without asking again. Selections made by the user are
  // lost, and only the application's chosen entry is selected anew, so refresh has to follow.
  function listEntries(): void {
    const shown = listing.entries.filter(isShown);
    list.replaceChildren(...shown.map(rowFor));
    leadTabTo(selected()[0] ?? list.firstElementChild);
    const isBare = question.kind.startsWith("file") && shown.length === 0 && listing.entries.length > 0;
    // An empty list looks as if the user's files were gone.
    part(".files p").textContent = isBare ? "No file of this kind is here. Another kind can be chosen below." : "";
  }
  // Drawing the list anew removes the row or button that had the focus, so it has to be given a
  // new place, unless a path is being typed.
  async function openAndFocus(path: string) {
    await open(path);
    if (isTypingPath()) return;
    if (!isSave) focusRow(selected()[0] ?? list.firstElementChild);
    // The folder that was opened has gone from the list.
    else if (!dialog.querySelector(":focus")) nameField.focus();
  }
  const show = (path: string) => attempt(() => openAndFocus(path));
  // An empty folder has no row to focus; the list itself takes the focus then.
  const focusRow = (row: Element | null | undefined) => ((row as HTMLElement | null) ?? list).focus();

  /** Of all rows Tab goes to one, and then on to what comes behind the list. */
  function leadTabTo(row: Element | null) {
    for (const each of list.querySelectorAll<HTMLElement>("[role=option]")) each.tabIndex = each === row ? 0 : -1;
  }

  /** The button is off while there is nothing to take. */
  function refresh() {
    const isTyping = isTypingPath() && pathField.value.trim() !== "";
    // A folder chooser needs no selected row, since it can take the folder that is open.
    accept.disabled = !isTyping && !wantsFolder && (isSave ? !nameField.value.trim() : selected().length === 0);
  }
  // With keepsOthers the row is toggled, so a second Ctrl-click takes it out again. Without, it
  // ends up as the only one selected.
  function select(row: HTMLElement, keepsOthers = false) {
    if (!keepsOthers) for (const other of selected()) if (other !== row) other.ariaSelected = "false";
    row.ariaSelected = String(!keepsOthers || row.ariaSelected !== "true");
    // A click on a folder leaves the typed name alone.
    if (isSave && row.dataset.folder === undefined) nameField.value = row.dataset.name!;
    refresh();
  }

  function selectFiles() {
    if (question.kind !== "files") return;
    for (const row of list.querySelectorAll<HTMLElement>("li")) {
      // The row in which a new folder is being named has no path, and is left out like the
      // folders.
      row.ariaSelected = String(row.dataset.path !== undefined && row.dataset.folder === undefined);
    }
    refresh();
  }

  function rowFor({ name, path, isFolder, size, changedAt }: Entry) {
    const row = Object.assign(document.createElement("li"), { role: "option", tabIndex: -1 });
    // Folders carry the folder mark with an empty value, so other code has to compare it with
    // undefined; a test for truth would fail.
    Object.assign(row.dataset, { name, path, ...(isFolder && { folder: "" }) });
    row.ariaSelected = String(path === listing.chosen);
    // An unknown size leaves its cell blank, while a size of 0 reads "0 bytes".
    const cells = [name, isFolder || size === undefined ? "" : sizeText(size), changedAt ? dateText(changedAt) : ""];
    row.append(...cells.map((textContent) => Object.assign(document.createElement("span"), { textContent })));
    const icon = SOUND_FILE.test(name) ? "file-audio" : "file";
    row.insertAdjacentHTML("afterbegin", frameIcon(isFolder ? "folder" : icon));
    row.onclick = ({ ctrlKey, metaKey }) => select(row, question.kind === "files" && (ctrlKey || metaKey));
    row.ondblclick = () => take(row);
    return row;
  }
  function take(row: HTMLElement) {
    if (row.dataset.folder !== undefined) return void show(row.dataset.path!);
    // The first file of a folder has the focus before any is chosen.
    if (selected().length === 0) select(row);
    // A disabled button ignores click(), so a row has to be selected first, which turns the button
    // on.
    accept.click();
  }

  function moveInList(event: KeyboardEvent) {
    const row = (event.target as Element).closest<HTMLElement>("li");
    if ((event.target as Element).matches("input")) return;
    // At either end of the list there is no next row, and the key is left to the browser.
    const next = { ArrowDown: row?.nextElementSibling, ArrowUp: row?.previousElementSibling }[event.key];
    if (next) {
      select(next as HTMLElement);
      focusRow(next);
    } else if (event.key === "Enter" && row) take(row);
    else return;
    event.preventDefault();
  }

  function typePath() {
    [pathField.hidden, way.hidden, pathField.value] = [false, true, listing.path];
    pathField.select();
    refresh();
  }

  /** A row whose name is being typed. */
  function nameNewFolder() {
    const row = document.createElement("li");
    // A folder chooser may come with a proposed name; it is offered here, as its name field is
    // hidden.
    const value = wantsFolder && question.name ? question.name : "New folder";
    const field = Object.assign(document.createElement("input"), { className: "new-folder", value });
    field.setAttribute("aria-label", "New folder");
    // Preventing the default of Escape removes just this row; otherwise the browser would cancel
    // the whole dialog.
    field.onkeydown = (event) => {
      if (event.key === "Enter") void attemptTyped(createFolder);
      else if (event.key === "Escape") row.remove();
      else return;
      event.preventDefault();
      event.stopPropagation();
    };
    row.append(field);
    list.prepend(row);
    field.select();
  }
  // Does nothing without a name. Otherwise it opens the new folder, which also clears away the row
  // with the field. In a folder chooser, accept then finds no row selected and answers the new
  // folder itself.
  async function createFolder() {
    const name = newFolderField()?.value.trim();
    if (name) await open((await channel.invoke("desktop:create-folder", listing.path, name)) as string);
  }

  return new Promise((resolve) => {
    // Needs close, which is set further down, so it may run only once the dialog is open.
    const finish = (paths: string[]) => {
      close();
      resolve(paths);
    };
    accept.onclick = () =>
      attemptTyped(async () => {
        // What was typed counts, also without Enter.
        await createFolder();
        // If this fails, the rejection skips all that follows and the dialog stays. If the answer
        // names a chosen entry, its row is already selected and is taken below.
        if (!pathField.hidden && pathField.value !== listing.path) await open(pathField.value);
        if (!isSave) {
          const rows = selected();
          // When files are wanted, a selected folder is opened rather than answered, even if files
          // are selected beside it.
          const [folder] = wantsFolder ? [] : rows.filter((row) => row.dataset.folder !== undefined);
          if (folder) return void (await show(folder.dataset.path!));
          if (rows.length > 0 || wantsFolder)
            finish(rows.length ? rows.map((row) => row.dataset.path!) : [listing.path]);
          return;
        }
        const name = nameField.value.trim();
        if (!name) return;
        const request = channel.invoke("desktop:save-target", listing.path, name, extensions());
        const { path, replacing } = (await request) as SaveTarget;
        // Any answer but 0 leaves the dialog open, so another name can be given.
        if (!replacing || (await askMessage(replacing)) === 0) finish([path]);
      });
    cancel.onclick = () => finish([]);
    // Escape arrives as this event. Without an answer here the caller would wait forever.
    dialog.addEventListener("cancel", () => finish([]));
    up.onclick = () => void show("..");
    // Only a click beside the buttons counts; on a button, the target is that button.
    way.onclick = ({ target }) => target === way && typePath();
    newFolder.onclick = nameNewFolder;
    typeField.onchange = () => {
      listEntries();
      refresh();
    };
    list.onkeydown = moveInList;
    list.addEventListener("focusin", ({ target }) => leadTabTo(target as Element));
    for (const field of [pathField, nameField]) field.oninput = refresh;
    pathField.onkeydown = ({ key }) => void (key === "Enter" && attemptTyped(() => openAndFocus(pathField.value)));
    nameField.onkeydown = ({ key }) => void (key === "Enter" && accept.click());
    // Captures, so that it runs before the fields' own key handlers and can keep from them an
    // Enter that belongs to an input method. Some browsers no longer report composing at that
    // moment, and only the key code 229 tells.
    dialog.addEventListener(
      "keydown",
      (event) => {
        // The Enter that takes over a word of an input method doesn't mean the field in which it is written.
        if (event.isComposing || event.keyCode === 229) return event.stopPropagation();
        forgetFault();
        if (event.altKey && event.key === "ArrowUp") void show("..");
        else if (isCommand(event, "l")) typePath();
        // The browser would mark the dialog's own texts.
        else if (isCommand(event, "a") && !(event.target as Element).matches("input")) selectFiles();
        else return;
        event.preventDefault();
      },
      { capture: true },
    );
    const close = openOverPage(dialog);
    void show(question.folder);
    if (!isSave) return;
    // With its extension, which comes by itself: a name that is typed with one would end in two.
    nameField.select();
  });
}

const UNITS = ["bytes", "kB", "MB", "GB", "TB"];

function sizeText(bytes: number): string {
  if (bytes === 1) return "1 byte";
  // Each step is a factor of 1000: 1,500,000 has a logarithm of about 6.18, which gives step 2 and
  // "1.5 MB". The inner bound keeps 0 from a logarithm of minus infinity, the outer one keeps huge
  // sizes in TB.
  const step = Math.min(UNITS.length - 1, Math.floor(Math.log10(Math.max(1, bytes)) / 3));
  return `${(bytes / 1000 ** step).toFixed(step > 1 ? 1 : 0)} ${UNITS[step]}`;
}

function dateText(time: number): string {
  const [date, today] = [new Date(time), new Date()];
  // Day 0 rolls back to the last day of the month before. Taking off 24 hours could miss the day
  // when the clocks change.
  const yesterday = new Date(today.getFullYear(), today.getMonth(), today.getDate() - 1);
  // Means the same calendar year: in January, a day of last December is shown with its year and
  // without the time, unless it was yesterday.
  const isRecent = date.getFullYear() === today.getFullYear();
  const clock = date.toTimeString().slice(0, 5);
  if (date.toDateString() === today.toDateString()) return `Today, ${clock}`;
  if (date.toDateString() === yesterday.toDateString()) return `Yesterday, ${clock}`;
  const day = date.toLocaleDateString("en-GB", {
    day: "numeric",
    month: "short",
    ...(!isRecent && { year: "numeric" }),
  });
  return isRecent ? `${day}, ${clock}` : day;
}

/**
 * Lower case, so that it also works with Caps Lock on.
 */
const isCommand = ({ ctrlKey, metaKey, key }: KeyboardEvent, letter: string): boolean =>
  (ctrlKey || metaKey) && key.toLowerCase() === letter;
