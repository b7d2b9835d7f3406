/*
 * Makes a bar part of the window's header and fills the menu that its right-click opens.
 * useHeaderArea gives a bar the handlers that select the area and open the menu, and useHeaderMenu
 * registers the builder of its section. The two meet only in the area's id, so the section has to
 * be registered by a mounted component for the bars to offer it.
 */
import {
  formatBeatRangeLabel,
  reportTransportCommandOutcome,
  runTransportCommand,
  useTransportBarControls,
} from "@corvane/editors/transport";
import { compositionStore, shellStore } from "@corvane/page/appState";
import { useUserSetting, useUserSettingsActions } from "@corvane/page/settings";
import {
  type ContextMenuBuilder,
  type ContextMenuItem,
  useContextMenuArea,
  useWorkspaceContextMenu,
} from "@corvane/page/ui/menu/contextMenu";
import { transportStore } from "@corvane/playback/host";
import { type MouseEvent, useCallback } from "react";

const AREA = "app-header";

/** What makes a bar part of the window's header: its right-click opens the transport's menu. */
export function useHeaderArea() {
  const { openMenu } = useWorkspaceContextMenu();
  return {
    // Only the main button selects here. A right-click names the area itself when it opens the
    // menu.
    onPointerDown: ({ button }: { readonly button: number }) => {
      if (button === 0) shellStore.getState().setSelectedContextArea(AREA);
    },
    // React's focus event bubbles, so tabbing to a button within the bar selects the area too.
    onFocus: () => shellStore.getState().setSelectedContextArea(AREA),
    onContextMenu: (event: MouseEvent) => {
      // Keeps the browser's own menu from opening over this one.
      event.preventDefault();
      openMenu({ area: AREA, x: event.clientX, y: event.clientY });
    },
  };
}

/** Gives the menu of the header its section. */
export function useHeaderMenu(): void {
  const controls = useTransportBarControls();
  const loopRecordMode = useUserSetting("loop_record_mode");
  const { updateUserSettings } = useUserSettingsActions();
  const build = useCallback<ContextMenuBuilder>(() => {
    // Read when the builder runs and not subscribed to, so a change in this store doesn't by
    // itself make a new builder.
    const { isPlaying, isLooping, loopStart, loopEnd, followPlayback, setFollowPlayback, metronomeEnabled } =
      transportStore.getState();
    const { timeSignature } = compositionStore.getState().activeCompositionSettings;
    const { isRecording, isSaving, isCountIn, isStarting, returnPlayheadOnStop } = controls;
    const playLabel = !isPlaying ? "Play" : returnPlayheadOnStop ? "Stop" : "Pause";
    // The first state that holds names the item, so a running take comes before a count-in, a
    // start and a save. While a take is being saved the item is disabled as well.
    const recordLabel = isRecording
      ? "Stop recording"
      : isCountIn
        ? "Cancel count-in"
        : isStarting
          ? "Cancel start"
          : isSaving
            ? "Saving the take…"
            : "Record";
    const loopRange = formatBeatRangeLabel(loopStart, loopEnd, timeSignature);
    const isReplacing = loopRecordMode === "replace";

    function toggleMetronome() {
      // The opposite is worked out once and goes to both the transport and the user's settings, so
      // that they are told the same.
      const enabled = !metronomeEnabled;
      void reportTransportCommandOutcome(runTransportCommand({ action: "metronome", enabled }), "AppHeader");
      updateUserSettings({ metronome_enabled: enabled });
    }

    const items: readonly ContextMenuItem[] = [
      { id: "app-header-back-to-start", label: "Back to start", onSelect: controls.handleBackToStart },
      { id: "app-header-play", label: playLabel, command: "transport.play-stop" },
      {
        id: "app-header-loop",
        label: isLooping ? `Disable loop (${loopRange})` : "Enable loop",
        onSelect: controls.handleToggleLoop,
      },
      {
        id: "app-header-follow",
        label: followPlayback ? "Disable follow playback" : "Enable follow playback",
        onSelect: () => setFollowPlayback(!followPlayback),
      },
      {
        id: "app-header-record",
        label: recordLabel,
        // While a take runs, the key that ends it is the one for playing.
        command: isRecording || isCountIn || isStarting ? "transport.play-stop" : "transport.record",
        disabled: isSaving,
        onSelect: controls.handleToggleRecord,
      },
      {
        id: "app-header-loop-record-mode",
        label: `Loop record: ${isReplacing ? "Replace" : "Merge"}`,
        submenu: [
          {
            id: "app-header-loop-record-merge",
            label: "Merge (accumulate)",
            checked: !isReplacing,
            onSelect: () => updateUserSettings({ loop_record_mode: "merge" }),
          },
          {
            id: "app-header-loop-record-replace",
            label: "Replace (each pass)",
            checked: isReplacing,
            disabled: !isLooping,
            // Replacing can be chosen only while the loop is on. Turning the loop off doesn't
            // change the setting, so this entry can be checked and disabled at once.
            onSelect: () => updateUserSettings({ loop_record_mode: "replace" }),
          },
        ],
      },
      {
        id: "app-header-metronome",
        label: metronomeEnabled ? "Disable metronome" : "Enable metronome",
        onSelect: toggleMetronome,
      },
    ];
    return [{ id: AREA, title: "Transport", items }];
  }, [controls, loopRecordMode, updateUserSettings]);
  // The builder is a new one when the controls, the loop mode or the settings action change, as
  // its labels and handlers are made from them.
  useContextMenuArea(AREA, build);
}
