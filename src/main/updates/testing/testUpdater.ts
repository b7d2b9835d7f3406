/*
 * Builds an updater for tests from a real event emitter and mocks that do nothing. The test itself
 * plays the part of the feed and the installer by calling the returned emit; check finds no
 * release unless a test says otherwise.
 */
import { EventEmitter } from "node:events";
import { vi } from "vitest";
import type { Updater, UpdaterEvents } from "../updater.ts";

/** Stands for an updater that can also download and install, as no build has yet. */
export function testUpdater() {
  const events = new EventEmitter<UpdaterEvents>();
  const updater = {
    canInstall: true,
    on: events.on.bind(events) as Updater["on"],
    once: events.once.bind(events) as Updater["once"],
    off: events.off.bind(events) as Updater["off"],
    configure: vi.fn<Updater["configure"]>(),
    setChannel: vi.fn<Updater["setChannel"]>(),
    isSupported: () => true,
    check: vi.fn<Updater["check"]>(async () => null),
    download: vi.fn<Updater["download"]>(async () => {}),
    quitAndInstall: vi.fn<Updater["quitAndInstall"]>(),
  } satisfies Updater;
  return { updater, emit: events.emit.bind(events) };
}
