import { openChannel } from "../channel/openChannel.browser.ts";
import type { MessageBox } from "../desktop.ts";
import { isBrowserCommand } from "./browserCommands.ts";
import { askForFiles } from "./fileChooser.browser.ts";
import type { FrameDoor } from "./frameDoor.browser.ts";
import type { FileQuestion, MenuLine, PageStart, WindowReport } from "./frameMessages.ts";
import { createMenuBar } from "./menuBar.browser.ts";
import { askMessage } from "./messageBox.browser.ts";

const PAGE_KEY = "desktop:page-key";

/** For reloads, and for other tabs. Only documents of this very address, port included, find it there. */
export const keepPageKey = (key: string): void => localStorage.setItem(PAGE_KEY, key);

/**
 * The document around the studio's page. It draws the menu bar and the dialogs, so that the page below has a viewport of
 * its own and nothing of the layer in its tree.
 */
export function startFrame(page: PageStart | null, pageKey = localStorage.getItem(PAGE_KEY) ?? "") {
  const address = page?.address ?? location.href;
  // Everything else has time while the page is on its way.
  const content = address ? showContent(address, () => channel.send("desktop:loaded")) : document.body;
  // Escape stops a browser's page on its way, and the window would stay empty.
  let isLoading = address !== "";
  content.addEventListener("load", () => {
    isLoading = false;
    // The page may load itself anew.
    const shown = (content as HTMLIFrameElement).contentDocument?.defaultView;
    shown?.addEventListener("pagehide", () => (isLoading = true));
  });
  const keepsLoading = (event: KeyboardEvent) => isLoading && event.key === "Escape";
  const keepLoading = (event: KeyboardEvent) => keepsLoading(event) && event.preventDefault();
  addEventListener("keydown", keepLoading);
  // Until the page comes, a click there gives the keys to an empty one.
  if (address) (content as HTMLIFrameElement).contentWindow?.addEventListener("keydown", keepLoading);
  // A window's name outlasts a reload.
  const pageId = (page?.address === undefined && window.name) || (page?.id ?? "");
  window.name = pageId;
  const channel = openChannel("frame", pageId, pageKey);
  const menuBar = createMenuBar((line, viaAccelerator) => {
    (content as HTMLIFrameElement).contentWindow?.focus();
    channel.send("desktop:choose", line.id, viaAccelerator);
  });
  const dragField = Object.assign(document.createElement("input"), { type: "file" });
  const door: FrameDoor = {
    pageId,
    pageKey,
    heldFiles: new Map(),
    dragField,
    pageCorner: null,
    takeKey: (event) => keepsLoading(event) || menuBar.takeKey(event),
    // The page's own pixels grow with the zoom.
    takeWheel: (event) => zoomByWheel(content, event, event.deltaY * contentZoom(content)),
  };
  addEventListener("wheel", (event) => zoomByWheel(content, event, event.deltaY), { passive: false });
  // The page guards only its own keys; those of the menu and of the dialogs come here.
  addEventListener("keydown", (event) => isBrowserCommand(event) && event.preventDefault());
  // Tab passes here on its way round the page. Any other key is meant for the page, unless a dialog lies over it.
  addEventListener("keydown", (event) => {
    if (["Tab", "Shift"].includes(event.key) || document.activeElement !== document.body) return;
    if (document.querySelector("dialog[open]")) return;
    const { contentWindow, contentDocument } = content as HTMLIFrameElement;
    // Nothing in a page that has just begun could keep a key from the browser.
    if (isLoading && contentDocument?.readyState !== "interactive") return;
    contentWindow?.focus();
    if (contentDocument?.body.dispatchEvent(new KeyboardEvent(event.type, event)) === false) event.preventDefault();
  });
  Object.assign(window, { desktopFrame: door });

  // What opened this document doesn't do so again; a reload has to ask for the page itself.
  history.replaceState(null, "", address.startsWith(origin) ? address : "/");

  channel.on("move", (target) => location.replace(target as string));
  channel.on("title", (title) => (document.title = title as string));
  channel.on("menu", (lines) => menuBar.show(lines as MenuLine[]));
  channel.on("open-window", (target) => void window.open(target as string, "_blank", "noopener"));
  channel.on("ask-message", async (id, box) => channel.send("desktop:answer", id, await askMessage(box as MessageBox)));
  channel.on("ask-files", async (id, question) =>
    channel.send("desktop:answer", id, await askForFiles(question as FileQuestion, channel)),
  );
  const answerOnceDone = async (id: unknown, work: () => Promise<unknown>) => {
    // A clipboard that can't be reached from here is tried in another way.
    const text = await work().catch(() => null);
    channel.send("desktop:answer", id, text === null ? null : { text: String(text ?? "") });
  };
  channel.on("write-clipboard", (id, text) => answerOnceDone(id, () => navigator.clipboard.writeText(text as string)));
  channel.on("read-clipboard", (id) => answerOnceDone(id, () => navigator.clipboard.readText()));
  channel.on("zoom", (step) => zoomContent(content, step as ZoomStep));
  channel.onClose(() => {
    // A question's window doesn't come back: loaded anew, its tab shows the studio.
    if (!address) window.name = "";
    const text = address
      ? "The studio has ended, or it was opened in another tab. This one can be closed."
      : "This question is closed. How the studio goes on stands where you started it.";
    document.body.replaceChildren(
      Object.assign(document.createElement("p"), { className: "ended", textContent: text }),
    );
  });

  reportWindow((report) => channel.send("desktop:report", report), content, door);
}

/** A document of another origin has no script of ours that could say when it is there. */
function showContent(address: string, onForeignLoad: () => void): HTMLIFrameElement {
  const content = document.createElement("iframe");
  content.title = document.title;
  content.allow = "midi; clipboard-read; clipboard-write; fullscreen; autoplay";
  content.src = address;
  content.onload = () => {
    content.contentWindow?.focus();
    if (!content.contentDocument) return onForeignLoad();
    // The system shows a window with its page's icon.
    const icon = content.contentDocument.querySelector<HTMLLinkElement>("link[rel~=icon]");
    if (icon) document.head.append(Object.assign(document.createElement("link"), { rel: "icon", href: icon.href }));
  };
  document.body.append(content);
  return content;
}

/** The browser tells nobody when its window moves, so this looks; a few numbers cost nothing. */
function reportWindow(send: (report: WindowReport) => void, content: HTMLElement, door: FrameDoor) {
  let last = "";
  const look = () => {
    const browserZoom = readBrowserZoom();
    const box = content.getBoundingClientRect();
    // Only a pointer's event tells how much of the window is the system's frame.
    const corner = door.pageCorner ?? {
      x: (outerWidth - innerWidth * browserZoom) / 2 + box.x * browserZoom,
      y: outerHeight - innerHeight * browserZoom + box.y * browserZoom,
    };
    const report: WindowReport = {
      frame: { x: screenX, y: screenY, width: outerWidth, height: outerHeight },
      content: {
        x: screenX + corner.x,
        y: screenY + corner.y,
        width: box.width * browserZoom,
        height: box.height * browserZoom,
      },
      zoom: browserZoom * contentZoom(content),
      hasFocus: document.hasFocus(),
    };
    const text = JSON.stringify(report);
    if (text !== last) send(report);
    last = text;
  };
  look();
  setInterval(look, 250);
  for (const type of ["resize", "focus", "blur"]) addEventListener(type, () => setTimeout(look));
}

type ZoomStep = "resetZoom" | "zoomIn" | "zoomOut";

const ZOOM_STEP = 1.1;

function zoomContent(content: HTMLElement, step: ZoomStep) {
  if (step !== "resetZoom")
    return setZoom(content, contentZoom(content) * (step === "zoomIn" ? ZOOM_STEP : 1 / ZOOM_STEP));
  // The browser keeps a zoom of its own from start to start, which nobody could take back.
  setZoom(content, 1 / readBrowserZoom());
}

/** The browser's own zoom would stay for good: there is only this one. */
function zoomByWheel(content: HTMLElement, event: WheelEvent, way: number) {
  if (!event.ctrlKey || event.defaultPrevented) return;
  event.preventDefault();
  const notches = Math.min(1, Math.max(-1, way / WHEEL_NOTCH_PX));
  setZoom(content, contentZoom(content) * ZOOM_STEP ** -notches);
}

const WHEEL_NOTCH_PX = 100;

function setZoom(content: HTMLElement, zoom: number) {
  content.style.zoom = String(Math.min(4, Math.max(0.5, zoom)));
}

const contentZoom = (content: HTMLElement): number => Number(content.style.zoom) || 1;

const readBrowserZoom = (): number =>
  outerWidth && innerWidth ? Math.max(0.25, Math.round((outerWidth / innerWidth) * 20) / 20) : 1;
