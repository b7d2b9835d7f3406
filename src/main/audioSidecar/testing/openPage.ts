import { EventEmitter } from "node:events";
import type { DesktopPage } from "@corvane/desktop";

let opened = 0;

/** Stands for a page of the studio; what it was sent is in `heard`. */
export function openPage(address = "corvaneapp://app/") {
  const events = new EventEmitter();
  const heard: unknown[] = [];
  let isDestroyed = false;
  return Object.assign(events, {
    id: ++opened,
    heard,
    address: () => address,
    isDestroyed: () => isDestroyed,
    send: (_channel: string, payload: unknown) => void heard.push(payload),
    reload: () => void events.emit("gone"),
    close() {
      isDestroyed = true;
      events.emit("gone");
    },
  }) as unknown as DesktopPage & { heard: unknown[]; close(): void };
}
