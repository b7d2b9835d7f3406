/*
 * Checks that a page can read a file's path inside its own drop, change and paste handlers. Input
 * is sent through the debugger so that the browser treats it as the user's, since only trusted
 * events are held until the paths are known. The last part repeats the drop with a target that
 * vanishes meanwhile.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, expect, it, vi } from "vitest";
import { removeTemporaryFolders, startStudio, temporaryFolder } from "../testing/startStudio.ts";
import { debugPage } from "./debugPage.ts";

afterAll(removeTemporaryFolders);

/**
 * The handlers ask for the paths at once, without waiting, which is what the test is about.
 */
const HTML = `<style>body { margin: 0 } #zone { height: 200px }</style><div id="zone"></div><input type="file" multiple id="field"><textarea>Words</textarea>
<script>
  const pathsOf = (files) => [...files].map((file) => channel.filePath(file));
  zone.ondragover = (event) => event.preventDefault();
  zone.ondrop = (event) => { event.preventDefault(); channel.send("dropped", pathsOf(event.dataTransfer.files)); };
  document.onpaste = ({ clipboardData }) => channel.send("pasted", pathsOf(clipboardData.files));
  field.onchange = () => channel.send("picked", pathsOf(field.files));
</script>`;

it("knows the path of a dropped, picked or pasted file at the moment of the event", async () => {
  const folder = temporaryFolder();
  // One file with a space and an umlaut in its name, and one folder, as both can be dropped.
  const paths = ["Bäss 1.wav", "samples"].map((name) => join(folder, name));
  writeFileSync(paths[0], "RIFF");
  mkdirSync(paths[1]);
  const studio = await startStudio(HTML);
  const heard = vi.fn();
  studio.desktop.requests.onMessage("dropped", (_, found) => heard("dropped", found));
  studio.desktop.requests.onMessage("picked", (_, found) => heard("picked", found));
  studio.desktop.requests.onMessage("pasted", (_, found) => heard("pasted", found));

  const { ask } = debugPage(studio.window.page);
  const data = { items: [], files: paths, dragOperationsMask: 1 };
  for (const type of ["dragEnter", "dragOver", "drop"])
    await ask("Input.dispatchDragEvent", { type, x: 50, y: 100, data });
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith("dropped", paths));

  // The debugger evaluates in the outer frame; the page is the first frame inside it.
  const { result } = await ask("Runtime.evaluate", { expression: "frames[0].document.querySelector('#field')" });
  await ask("DOM.setFileInputFiles", { files: [paths[0]], objectId: result.objectId });
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith("picked", [paths[0]]));

  // A picture made by script was never on disk, so its path leads to a copy that the application
  // received. Only the end of that path is known beforehand.
  const copyPicture = `new Promise((done) => document.createElement("canvas").toBlob(done))
    .then((picture) => navigator.clipboard.write([new ClipboardItem({ "image/png": picture })]))`;
  await ask("Browser.grantPermissions", { permissions: ["clipboardReadWrite", "clipboardSanitizedWrite"] });
  const copied = await ask("Runtime.evaluate", { expression: copyPicture, awaitPromise: true, userGesture: true });
  expect(copied.exceptionDetails).toBeUndefined();
  // Selected text would be replaced by a paste that inserts anything; it has to survive, as the
  // picture brings no text.
  await ask("Runtime.evaluate", { expression: "frames[0].document.querySelector('textarea').select()" });
  await ask("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: ["paste"] });
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith("pasted", [expect.stringMatching(/image\.png$/)]));
  expect(await studio.evaluate("document.querySelector('textarea').value")).toBe("Words");
  // No event brought this file, so no path was noted for it.
  expect(await studio.evaluate(`channel.filePath(new File([], "made.wav"))`)).toBe("");

  // The next drop reports the same paths, so the earlier call would satisfy the check at once.
  heard.mockClear();
  // Copying the dropped files removes the zone before their paths are known. The repeated drop
  // then has to reach the document itself; with any other target the page sends false.
  await studio.evaluate(`{
    const { add } = DataTransferItemList.prototype;
    // Called as soon as the drop is held.
    DataTransferItemList.prototype.add = function (file) { document.querySelector("#zone")?.remove(); return add.call(this, file); };
    document.ondrop = ({ target, dataTransfer }) =>
      channel.send("dropped", target === document && pathsOf(dataTransfer.files));
  }`);
  for (const type of ["dragEnter", "dragOver", "drop"])
    await ask("Input.dispatchDragEvent", { type, x: 50, y: 100, data });
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith("dropped", paths));
  await studio.quit();
});
