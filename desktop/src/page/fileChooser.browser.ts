import type { DocumentChannel } from "../channel/openChannel.browser.ts";
import type { FileQuestion, FolderListing } from "./frameMessages.ts";
import { askMessage } from "./messageBox.browser.ts";

/** Answers the chosen paths, none when the user cancelled. */
export function askForFiles(question: FileQuestion, channel: DocumentChannel): Promise<string[]> {
  const isSave = question.kind === "save";
  const dialog = document.createElement("dialog");
  dialog.className = "file-chooser";
  dialog.innerHTML = `<h1></h1><nav><button type="button">↑</button><input aria-label="Folder"></nav><ul role="listbox"></ul>
    <label>Name <input name="name"></label><p role="alert"></p>
    <footer><input aria-label="New folder" placeholder="New folder" hidden><button type="button">New Folder</button><button type="button">Cancel</button><button></button></footer>`;
  const part = <Part extends HTMLElement>(selector: string) => dialog.querySelector<Part>(selector)!;
  const [up, folderField, list, nameLabel, nameField, fault] = [
    part<HTMLButtonElement>("nav button"),
    part<HTMLInputElement>("nav input"),
    part("ul"),
    part("label"),
    part<HTMLInputElement>("label input"),
    part("[role=alert]"),
  ];
  const folderName = part<HTMLInputElement>("footer input");
  const [newFolder, cancel, accept] = dialog.querySelectorAll<HTMLButtonElement>("footer button");
  part("h1").textContent = question.title;
  accept.textContent = question.button ?? (isSave ? "Save" : "Open");
  nameLabel.hidden = !isSave;
  nameField.value = question.name;
  folderName.value = question.kind === "folder" ? question.name : "";
  newFolder.hidden = !question.canCreateFolder && !isSave;

  let listing: FolderListing = { path: question.folder, parent: null, entries: [] };
  const extensions = question.filters.flatMap((filter) => filter.extensions.map((one) => one.toLowerCase()));
  const isShown = (name: string) =>
    extensions.length === 0 ||
    extensions.includes("*") ||
    extensions.some((one) => name.toLowerCase().endsWith(`.${one}`));
  const selected = () =>
    [...list.querySelectorAll<HTMLElement>("[aria-selected=true]")].map((row) => row.dataset.path!);

  async function attempt(work: () => Promise<void>) {
    try {
      fault.textContent = "";
      await work();
    } catch (error) {
      fault.textContent = (error as Error).message;
    }
  }
  async function open(path: string) {
    listing = (await channel.invoke("desktop:list-folder", path)) as FolderListing;
    folderField.value = listing.path;
    up.disabled = !listing.parent;
    const shown = listing.entries.filter(
      ({ name, isFolder }) => isFolder || (question.kind !== "folder" && isShown(name)),
    );
    list.replaceChildren(...shown.map(rowFor));
  }
  const show = (path: string) => attempt(() => open(path));

  function rowFor({ name, path, isFolder }: FolderListing["entries"][number]) {
    const row = Object.assign(document.createElement("li"), {
      textContent: isFolder ? `${name}/` : name,
      role: "option",
    });
    row.dataset.path = path;
    const canSelect = question.kind === "folder" ? isFolder : !isFolder;
    row.onclick = ({ ctrlKey, metaKey }) => {
      if (!canSelect) return void show(path);
      const keepsOthers = question.kind === "files" && (ctrlKey || metaKey);
      if (!keepsOthers) for (const other of list.children) other.ariaSelected = "false";
      row.ariaSelected = String(row.ariaSelected !== "true");
      if (isSave) nameField.value = name;
    };
    row.ondblclick = () => (isFolder ? void show(path) : accept.click());
    return row;
  }

  return new Promise((resolve) => {
    const finish = (paths: string[]) => {
      dialog.remove();
      document.querySelector("iframe")?.contentWindow?.focus();
      resolve(paths);
    };
    accept.onclick = () =>
      attempt(async () => {
        // A folder that was typed counts, also without Enter.
        const folder = folderField.value;
        if (folder && folder !== listing.path) await open(folder);
        if (!isSave) {
          const chosen = selected();
          if (chosen.length || question.kind === "folder") finish(chosen.length ? chosen : [listing.path]);
          return;
        }
        const name = nameField.value.trim();
        if (!name) return;
        const target = (await channel.invoke("desktop:save-target", listing.path, name, extensions)) as {
          path: string;
          exists: boolean;
        };
        if (target.exists) {
          const buttons = ["Replace", "Cancel"];
          const message = `Replace the existing file “${name}”?`;
          if ((await askMessage({ type: "warning", message, buttons, defaultButton: 1 })) !== 0) return;
        }
        finish([target.path]);
      });
    cancel.onclick = () => finish([]);
    dialog.addEventListener("cancel", () => finish([]));
    up.onclick = () => listing.parent && show(listing.parent);
    folderField.onkeydown = ({ key }) => void (key === "Enter" && show(folderField.value));
    nameField.onkeydown = ({ key }) => void (key === "Enter" && accept.click());
    newFolder.onclick = () =>
      attempt(async () => {
        const name = folderName.value.trim();
        const wasHidden = folderName.hidden;
        folderName.hidden = false;
        folderName.focus();
        if (wasHidden || !name) return;
        await show((await channel.invoke("desktop:create-folder", listing.path, name)) as string);
        folderName.hidden = true;
        folderName.value = "";
      });
    document.body.append(dialog);
    dialog.showModal();
    void show(question.folder);
  });
}
