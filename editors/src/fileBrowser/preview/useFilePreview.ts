/*
 * Ties the preview player to React, the file browser and the user's preferences. One player serves
 * the component; an effect after each render tells it when the followed row has changed, and
 * buttons reach it directly. Further effects stop it when auto-preview goes off, the browser
 * closes or the project changes.
 */
import { resolveFileBrowserPreviewGainDb } from "@corvane/agent";
import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from "react";
import type { FileBrowserClient } from "../../media/index.ts";
import type { FileBrowserRow } from "../state/browserRows.ts";
import type { FileBrowserTreeController } from "../state/useFileBrowserTree.ts";
import { createPreviewClient, type FilePreviewEngine, filePreviewEngine } from "./filePreviewEngine.ts";
import { createFilePreviewPlayer, type FilePreviewSnapshot, type FilePreviewTarget } from "./filePreviewPlayer.ts";
import { previewGainFromDb } from "./previewGain.ts";
import { previewTiming } from "./previewTiming.ts";
import { type FilePreviewPrefs, useFilePreviewPrefs } from "./useFilePreviewPrefs.ts";

export interface FilePreview {
  readonly snapshot: FilePreviewSnapshot;
  readonly prefs: FilePreviewPrefs;
  toggle(row: FileBrowserRow): void;
  stop(): void;
  setAutoPreview(on: boolean): void;
  setLoop(on: boolean): void;
  setGainDb(gainDb: number): void;
}

interface FilePreviewOptions {
  readonly client: Pick<FileBrowserClient, "previewLoad" | "readMidi">;
  readonly browser: FileBrowserTreeController;
  readonly open: boolean;
  readonly projectId: string;
  readonly engine?: FilePreviewEngine;
}

/** Lets the user hear the row that is selected, or any whose button is pressed. */
export function useFilePreview({
  client,
  browser,
  open,
  projectId,
  engine = filePreviewEngine,
}: FilePreviewOptions): FilePreview {
  const [prefs, updatePrefs] = useFilePreviewPrefs();
  const { autoPreview } = prefs;
  const latestPrefs = useRef(prefs);
  // The player reads preferences through this ref. A layout effect runs before the effects below,
  // so a start they cause sees the new values.
  useLayoutEffect(() => {
    latestPrefs.current = prefs;
  });
  // Created on the first render only, so the client and engine of that render stay in use.
  const [player] = useState(() =>
    createFilePreviewPlayer({
      client: createPreviewClient(client, engine),
      readMidi: async ({ rootId, relPath }) => (await client.readMidi({ kind: "browser", rootId, relPath })).bytes,
      timing: previewTiming,
      options: () => ({ loop: latestPrefs.current.loop, gain: previewGainFromDb(latestPrefs.current.gainDb) }),
      hostStatus: engine.hostStatus,
    }),
  );
  const snapshot = useSyncExternalStore(player.subscribe, player.getSnapshot);

  const view = browser.search.active ? browser.search : browser;
  const row = previewCandidateRow(browser);
  const followed = { isSearch: browser.search.active, key: row?.key ?? null };
  // Begins equal to the current row, so a row already selected at mount is not played.
  const lastFollowed = useRef(followed);
  const pressedKey = useRef<string | null>(null);
  useEffect(() => {
    const { isSearch, key } = lastFollowed.current;
    // Pressing a row's button moves the focus to it, which must not undo what the button did.
    const isPressed = pressedKey.current !== null && pressedKey.current === view.focusedKey;
    lastFollowed.current = followed;
    // The mark holds for one run only; later moves are followed as usual.
    pressedKey.current = null;
    // Switching between tree and search changes the row without the user choosing one, so it is
    // only remembered.
    if (isSearch !== followed.isSearch || key === followed.key || isPressed) return;
    // A row that cannot be heard gives null, which stops the preview.
    player.select(row && previewTargetOf(row), autoPreview);
  });

  useEffect(() => {
    // This also ends a preview that was started by its button.
    if (!autoPreview) player.stop();
  }, [autoPreview, player]);
  // A preview belongs to the project beside which it began.
  useEffect(() => (open ? player.stop : undefined), [open, projectId, player]);

  return {
    snapshot,
    prefs,
    toggle(pressed) {
      const target = previewTargetOf(pressed);
      if (!target) return;
      // Set before toggle, which publishes at once and so can cause the render whose effect reads
      // it.
      pressedKey.current = pressed.key;
      player.toggle(target);
    },
    stop: player.stop,
    setAutoPreview: (on) => updatePrefs({ file_browser_auto_preview: on }),
    setLoop: (on) => updatePrefs({ file_browser_preview_loop: on }),
    setGainDb(gainDb) {
      const resolved = resolveFileBrowserPreviewGainDb(gainDb);
      updatePrefs({ file_browser_preview_gain: resolved });
      // Sent directly, so a preview that is playing changes without waiting for the next start.
      player.setGain(previewGainFromDb(resolved));
    },
  };
}

/** The row with the focus, but only while it is also selected. */
function previewCandidateRow({ search, ...tree }: FileBrowserTreeController): FileBrowserRow | null {
  const { rows, focusedKey, selectedKeys } = search.active ? search : tree;
  return rows.find(({ key }) => key === focusedKey && selectedKeys.has(key)) ?? null;
}

/**
 * Narrows a row to the two kinds that can be heard; for others toggle does nothing.
 */
function previewTargetOf({ key, rootId, relPath, kind }: FileBrowserRow): FilePreviewTarget | null {
  return kind === "audio" || kind === "midi" ? { key, rootId, relPath, kind } : null;
}
