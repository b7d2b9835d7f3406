/*
 * Shows the export button and, while it is open, a dialog in a portal below it. One mode says
 * whether that dialog is closed, offers a full export or only changes the format: a click opens
 * the full one, a request in shellStore the other. The format is read from the user's settings and
 * written back there, and goes along with the chosen kind when an export starts.
 */
import { shellStore } from "@corvane/page/appState";
import { useProjectTrackIds } from "@corvane/page/project/read";
import { useUserSetting, useUserSettingsActions } from "@corvane/page/settings";
import {
  Button,
  clampPopupPosition,
  Icon,
  POPUP_GAP_PX,
  ThemedPortal,
  useDismissOnOutsidePress,
  useReturnFocus,
} from "@corvane/page/ui";
import { instrumentInstallService } from "@corvane/playback/library";
import { type RefObject, useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from "react";
import { listAwaitedInstruments } from "../../transport/index.ts";
import { ExportDialogContent } from "./ExportDialogContent.tsx";
import { downloadsText } from "./exportAndTell.ts";
import { useWorkspaceExport } from "./useWorkspaceExport.ts";
import "./exportMenu.css";

interface ExportMenuProps {
  /** Another menu of the toolbar is open. */
  readonly isSuppressed?: boolean;
  /** For that other menu to close. */
  readonly onOpen?: () => void;
}

/** The toolbar's button for exports, with its dialog. */
export function ExportMenu({ isSuppressed = false, onOpen }: ExportMenuProps) {
  const { isExporting, availability, start } = useWorkspaceExport();
  const settings = useUserSetting("export_audio");
  const { updateUserSettings } = useUserSettingsActions();
  // This also turns format requests away while an export runs. The button takes that part back for
  // itself, since it then shows as busy instead.
  const isDisabled = useProjectTrackIds().length === 0 || isExporting;
  const [mode, setMode] = useState<"closed" | "full" | "format">("closed");
  // Suppression hides the dialog in the very render that brings it. The effect below then resets
  // the mode, or the dialog would come back once the other menu closes.
  const isOpen = mode !== "closed" && !isSuppressed;
  const awaited = useAwaitedDownloads(isExporting);
  const triggerRef = useRef<HTMLButtonElement>(null);
  const panelRef = useRef<HTMLDivElement>(null);

  function open(next: "full" | "format") {
    // The owner has to end the suppression here: as long as it lasts, isOpen stays false whatever
    // the mode is.
    onOpen?.();
    setMode(next);
  }
  const close = () => setMode("closed");
  useFormatRequests(() => !isDisabled && open("format"));
  useEffect(() => {
    if (isSuppressed) setMode("closed");
  }, [isSuppressed]);
  // The trigger counts as inside. Otherwise a press on it would close the dialog, and the click
  // that follows would open it again.
  useDismissOnOutsidePress(isOpen, close, [triggerRef, panelRef]);
  useReturnFocus(isOpen, panelRef);
  const position = usePositionUnder(isOpen, triggerRef, panelRef);

  return (
    <>
      <Button
        ref={triggerRef}
        variant="ghost"
        size="toolbar"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        className="export-trigger"
        isBusy={isExporting}
        disabled={isDisabled && !isExporting}
        title={awaited ?? undefined}
        onClick={() => (isOpen ? close() : open("full"))}
      >
        {isExporting ? "Exporting…" : "Export"}
        {!isExporting && <Icon name="chevron-down" size={12} className="after" />}
      </Button>
      {isOpen && (
        <ThemedPortal>
          <div
            ref={panelRef}
            role="dialog"
            aria-label={mode === "format" ? "Export format" : "Export"}
            className="popup float agent-pop-in export-menu"
            style={position}
          >
            <ExportDialogContent
              key={mode}
              isFormatOnly={mode === "format"}
              availability={availability}
              settings={settings}
              onSettingsChange={(export_audio) => updateUserSettings({ export_audio })}
              onClose={close}
              onExport={(choice) => void start(choice, settings)}
            />
          </div>
        </ThemedPortal>
      )}
    </>
  );
}

/** What the running export waits for. */
function useAwaitedDownloads(isExporting: boolean): string | null {
  // React compares snapshots by identity, so this gives a text or null. A list that is built anew
  // for each read would look like a change each time.
  const read = () => (isExporting ? downloadsText(listAwaitedInstruments()) : null);
  return useSyncExternalStore(instrumentInstallService.subscribe, read);
}

/** Other parts of the studio let the user change the format here. */
function useFormatRequests(onRequest: () => void): void {
  const request = shellStore.use.exportFormatRequest();
  // Keeps the newest callback, so that the effect for requests can depend on the request alone.
  // The effect that stores it must stand first: effects run in order, and a request has to meet
  // the callback of its own render.
  const latest = useRef(onRequest);
  useEffect(() => {
    latest.current = onRequest;
  });
  useEffect(() => {
    if (!request) return;
    // Used up before it is answered. One that comes while the button is disabled is therefore
    // dropped, and doesn't open the dialog later.
    shellStore.getState().clearExportFormatRequest(request.id);
    latest.current();
  }, [request]);
}

/** The panel ends where its trigger does, and stays there while the page scrolls or the panel changes its size. */
function usePositionUnder(
  isOpen: boolean,
  triggerRef: RefObject<HTMLElement | null>,
  panelRef: RefObject<HTMLElement | null>,
) {
  const [position, setPosition] = useState({ left: 0, top: 0 });
  // A layout effect, so that the panel is placed before the browser paints and isn't seen at 0, 0.
  useLayoutEffect(() => {
    const trigger = triggerRef.current;
    const panel = panelRef.current;
    if (!isOpen || !trigger || !panel) return undefined;
    const place = () => {
      const { right, bottom } = trigger.getBoundingClientRect();
      // The layout's size, since the panel may still be growing into it.
      const { offsetWidth: width, offsetHeight: height } = panel;
      const { innerWidth: viewportWidth, innerHeight: viewportHeight } = window;
      // The right edges meet: a trigger that ends at 900 and a panel 320 wide give x = 580, before
      // the clamp.
      const [x, y] = [right - width, bottom + POPUP_GAP_PX];
      setPosition(clampPopupPosition({ x, y, width, height, viewportWidth, viewportHeight }));
    };
    place();
    // The new position isn't rendered yet at this point, so focus must not scroll to where the
    // panel still is.
    panel.querySelector<HTMLElement>("[role=radio][tabindex='0']")?.focus({ preventScroll: true });
    const listening = new AbortController();
    // Scroll events of inner elements don't bubble up to the window, but it sees them in the
    // capture phase.
    window.addEventListener("scroll", place, { capture: true, signal: listening.signal });
    window.addEventListener("resize", place, { signal: listening.signal });
    const sizes = new ResizeObserver(place);
    sizes.observe(panel);
    return () => {
      listening.abort();
      sizes.disconnect();
    };
  }, [isOpen, triggerRef, panelRef]);
  return position;
}
