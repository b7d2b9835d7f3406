/*
 * Drags a file out of a page in a real browser and drops it back into the same page. The page's
 * dragstart asks the application, which names the file while the page waits; mouse input sent
 * through the debugger then carries the drag to a zone, which reports the paths of what it
 * received.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, expect, it, vi } from "vitest";
import { removeTemporaryFolders, startStudio, temporaryFolder } from "../testing/startStudio.ts";
import { debugPage } from "./debugPage.ts";

afterAll(removeTemporaryFolders);

const HTML = `<style>body { margin: 0 } div { height: 100px }</style><div id="track" draggable="true">Track</div><div id="zone"></div><script>
  track.ondragstart = (event) => { event.dataTransfer.setData("text/plain", "notes"); channel.callSync("drag"); };
  document.addEventListener("dragover", (event) => (window.over = event.target.id));
  zone.ondragover = (event) => event.preventDefault();
  zone.ondrop = (event) => channel.send("dropped", [...event.dataTransfer.files].map((file) => channel.filePath(file)));
</script>`;

it("drags out the file that the application names when a drag begins", async () => {
  const path = join(temporaryFolder(), "Bäss.mid");
  writeFileSync(path, "MThd");
  const studio = await startStudio(HTML);
  const heard = vi.fn();
  const { requests } = studio.desktop;
  requests.handleSync("drag", ({ sender }) => sender?.startFileDrag(path));
  requests.onMessage("dropped", (_, paths) => heard(paths));
  // Outside of a synchronous request from the page, naming a file is refused.
  expect(() => studio.window.page.startFileDrag(path)).toThrow("only while the page waits");

  const { ask } = debugPage(studio.window.page);
  const point = (type: string, x: number, y: number) =>
    ask("Input.dispatchMouseEvent", { type, x, y, button: "left", buttons: 1, clickCount: 1 });
  await point("mousePressed", 50, 50);
  // The first drag is given up and a second begins once the file is there, which takes an unknown
  // time. So each try moves 5 pixels further, until the page reports a dragover on the wanted
  // element.
  const moveUntilOver = (place: string, y: number) =>
    vi.waitFor(async () => {
      x += 5;
      await point("mouseMoved", x, y);
      expect(await studio.evaluate("window.over")).toBe(place);
    });
  let x = 55;
  await moveUntilOver("track", 50);
  await moveUntilOver("zone", 150);
  await point("mouseMoved", x, 155);
  await point("mouseReleased", x, 155);
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith([path]));
  await studio.quit();
});
