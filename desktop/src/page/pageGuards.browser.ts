/*
 * Catches what a page asks of its browser and hands the decision to the application. Wishes for
 * windows and other addresses are cancelled and sent off without waiting, while a permission waits
 * for its answer before the browser's own method runs. Clicks and keys are looked at after the
 * page's listeners, so an event that the page has prevented is left alone.
 */
import type { DocumentChannel } from "../channel/openChannel.browser.ts";
import { isBrowserCommand } from "./browserCommands.ts";
import type { FrameDoor } from "./frameDoor.browser.ts";

/** Puts what the page wants of its browser before the application: other addresses, new windows, permissions. */
export function guardPage(channel: DocumentChannel, frame: FrameDoor) {
  const wantWindow = (address: string) => channel.send("desktop:new-window", new URL(address, document.baseURI).href);
  window.open = (address) => {
    if (address) wantWindow(String(address));
    return null;
  };
  const onLink = (event: MouseEvent) => {
    // The path leads to the link from a click on something inside it, also within an open shadow
    // tree.
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href);
    if (!(link instanceof HTMLAnchorElement) || event.defaultPrevented || link.download) return;
    // Button 1 is the middle one, which arrives as `auxclick` and not as `click`.
    const asksForWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    // A plain click goes on to the browser and comes back as a `navigate` event below.
    if (!asksForWindow && (!link.target || link.target === "_self")) return;
    event.preventDefault();
    wantWindow(link.href);
  };
  listenLast("click", onLink);
  listenLast("auxclick", onLink);

  // Older browsers let a page go where it wants.
  window.navigation?.addEventListener("navigate", (event) => {
    // Moves within the document, such as to `#part`, and reloads stay with the browser.
    const isWithin = event.destination.sameDocument || event.navigationType === "reload";
    if (isWithin || event.downloadRequest !== null || !event.cancelable) return;
    event.preventDefault();
    channel.send("desktop:navigate", event.destination.url);
  });

  listenLast("keydown", (event) => {
    if (event.defaultPrevented) return;
    if (frame.takeKey(event) || isBrowserCommand(event)) event.preventDefault();
  });
  // Browsers may take wheel listeners on the window as passive, and those can't prevent anything.
  addEventListener("wheel", frame.takeWheel, { passive: false });
  guardPermissions(channel);
}

/** After every listener of the page, so that what it has handled is known. */
export function listenLast<Type extends keyof WindowEventMap>(
  type: Type,
  listener: (event: WindowEventMap[Type]) => void,
) {
  const moveToEnd = () => {
    removeEventListener(type, listener);
    addEventListener(type, listener);
  };
  // The capture phase reaches the window first, so with each event the listener moves behind those
  // that the page has added since.
  addEventListener(type, moveToEnd, { capture: true });
}

function guardPermissions(channel: DocumentChannel) {
  async function request(permission: string) {
    if (await channel.invoke("desktop:request-permission", permission)) return;
    throw new DOMException("The application refused this permission.", "NotAllowedError");
  }
  const replace = <Owner extends object>(
    owner: Owner | undefined,
    name: keyof Owner & string,
    permission: (...args: never[]) => string,
  ) => {
    const original = owner?.[name] as ((...args: unknown[]) => unknown) | undefined;
    // Some browsers lack MIDI, and the clipboard is there only in secure contexts; what is missing
    // stays missing.
    if (!owner || !original) return;
    const guarded = async (...args: never[]) => {
      await request(permission(...args));
      // The browser's methods fail when called on anything but their owner.
      return original.apply(owner, args);
    };
    Object.defineProperty(owner, name, { value: guarded, configurable: true, writable: true });
  };
  replace(navigator, "requestMIDIAccess", (options?: MIDIOptions) => (options?.sysex ? "midiSysex" : "midi"));
  replace(navigator.clipboard, "writeText", () => "clipboard-sanitized-write");
  replace(navigator.clipboard, "write", () => "clipboard-sanitized-write");
  replace(navigator.clipboard, "readText", () => "clipboard-read");
  replace(navigator.clipboard, "read", () => "clipboard-read");

  // Taken before the replacement below, which would otherwise call itself.
  const query = navigator.permissions?.query.bind(navigator.permissions);
  if (!query) return;
  navigator.permissions.query = async (descriptor) => {
    const { name, sysex } = descriptor as PermissionDescriptor & { sysex?: boolean };
    // Translates the names that differ: `midi` with `sysex` is asked for as `midiSysex`, while
    // `geolocation` keeps its name.
    const permission = { midi: sysex ? "midiSysex" : "midi", "clipboard-write": "clipboard-sanitized-write" }[
      name as string
    ];
    // The answer isn't read here: the state comes from the browser's own query, which starts only
    // when the application has answered.
    await channel.invoke("desktop:check-permission", permission ?? name);
    return query(descriptor);
  };
}
