import { openChannel } from "../channel/openChannel.browser.ts";
import type { PageChannel } from "../pageChannel.ts";
import { dragFilesOut } from "./fileDrag.browser.ts";
import { knowFilePaths } from "./filePaths.browser.ts";
import type { FrameDoor } from "./frameDoor.browser.ts";
import { tellConsole } from "./pageConsole.browser.ts";
import { guardPage } from "./pageGuards.browser.ts";
import { obeyOrders } from "./pageOrders.browser.ts";

/** Runs before the scripts of the studio's page, and not in the documents that the page embeds. */
export function startPage(bridgeScripts: Record<string, (channel: PageChannel) => void>) {
  const frame = parent as typeof parent & { desktopFrame?: FrameDoor };
  if (parent === self || parent !== top || !frame.desktopFrame) return;
  const door = frame.desktopFrame;
  const { pageId, pageKey } = door;
  const channel = openChannel("page", pageId, pageKey);
  const filePath = knowFilePaths(channel, door);
  tellConsole(channel);
  guardPage(channel, door);
  obeyOrders(channel);
  dragFilesOut(channel, door);
  lendColors();

  // A reload of the whole window then comes back to the same place.
  const tellAddress = () => {
    parent.history.replaceState(null, "", location.href);
    channel.send("desktop:address", location.href);
  };
  tellAddress();
  window.navigation?.addEventListener("currententrychange", tellAddress);
  addEventListener("load", () => setTimeout(() => channel.send("desktop:loaded")));

  addEventListener("pointermove", ({ screenX, screenY, clientX, clientY }) => {
    // The page's own pixels grow with the zoom, the screen's don't.
    const zoom = Number((frameElement as HTMLElement).style.zoom) || 1;
    door.pageCorner = { x: screenX - clientX * zoom - parent.screenX, y: screenY - clientY * zoom - parent.screenY };
  });

  const { invoke, send, callSync, on } = channel;
  bridgeScripts[pageId]?.({ invoke, send, callSync, on, filePath });
}

const LENT_COLORS = [
  ...["window", "elevated", "control", "control-hover"].map((place) => `--agent-surface-${place}`),
  ...[1, 2, 3, 4].map((rank) => `--agent-text-${rank}`),
  ...["--agent-stroke", "--agent-stroke-strong", "--agent-accent", "--agent-shadow-popup"],
  ...["--agent-fill-hover", "--agent-fill-selected", "--agent-fill-strong"],
  ...["--ravo-button", "--ravo-button-hover", "--ravo-button-text"],
  ...["bg", "border", "text"].map((part) => `--agent-alert-error-${part}`),
];

/** The menus around the page are drawn in its colours, also when these change. */
function lendColors() {
  const frame = parent.document;
  let isDue = false;
  const lend = () => {
    isDue = false;
    const look = getComputedStyle(document.body);
    const { colorScheme, backgroundColor, fontFamily } = look;
    // A page that has no colours of its own leaves the frame's as they are.
    if (!/^(dark|light)$/.test(colorScheme)) return;
    const { style } = frame.documentElement;
    Object.assign(style, { colorScheme, fontFamily });
    for (const name of LENT_COLORS) {
      const color = look.getPropertyValue(name);
      if (color) style.setProperty(name, color);
    }
    if (backgroundColor.startsWith("rgb(")) frame.body.style.background = backgroundColor;
  };
  const lendSoon = () => {
    if (!isDue) requestAnimationFrame(lend);
    isDue = true;
  };
  addEventListener("load", lendSoon);
  new MutationObserver(lendSoon).observe(document.documentElement, { attributes: true });
}
