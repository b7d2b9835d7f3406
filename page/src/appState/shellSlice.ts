import { defineStoreSlice } from "../store/storeSlice.ts";
import { type DetailViewMode, type DetailViewVisibility, detailViewVisibility } from "./detailView.ts";
import { isPersistedPanelSize, type PanelSizes, readPanelLayout, writePanelLayout } from "./panelLayout.ts";

export type ContextArea = "piano-roll" | "arrangement" | "tracks" | "chat" | "app-header";
export type DesktopPage = "workspace" | "settings" | "instruments";
type ModalId = "support-report" | "about-ravo" | "keyboard-shortcuts" | "welcome-tour";

/** One view's request to another, which acts on it and then clears it by its id. */
interface ShellRequest {
  readonly id: number;
}

interface PianoRollFocusRequest extends ShellRequest {
  readonly trackId: string;
  readonly reason: string;
}

/** How the window is laid out: what is shown, how large, and which part has the user's attention. */
export interface ShellState extends DetailViewVisibility {
  /** Where the user last pointed or typed. */
  selectedContextArea: ContextArea | null;
  /** Whether the arrangement's keys mean its tracks, and not its clips. Who uses the header or the chat in between changes nothing. */
  areTracksMeant: boolean;
  /** In pixels. A view whose size is missing takes its own default. */
  panelSizes: PanelSizes;
  activeDesktopPage: DesktopPage;
  sidebarCollapsed: boolean;
  /** The chat whose composer is to take the focus; empty for that of a new chat. */
  composerFocusChatId: string | null;
  /** Where the settings page scrolls to when it opens. */
  pendingSettingsSectionId: string | null;
  viewMode: "workspace" | "falling-notes";
  /** The editor that the keyboard's commands go to. */
  workspaceFocusTarget: "piano-roll" | "arrangement";
  arrangementViewVisible: boolean;
  detailPanelVisible: boolean;
  /** Which of two stacked detail views has the focus. */
  detailPanelFocusView: "clip" | "device";
  tracksPanelVisible: boolean;
  chatPanelVisible: boolean;
  rightPanelOpen: boolean;
  rightPanelTab: "workspace" | "diffs";
  fileBrowserOpen: boolean;
  modals: Readonly<Partial<Record<ModalId, boolean>>>;
  pianoRollFocusRequest: PianoRollFocusRequest | null;
  exportFormatRequest: ShellRequest | null;

  setSelectedContextArea(area: ContextArea | null): void;
  setPanelSize(key: string, size: number): void;
  requestComposerFocus(chatId: string): void;
  requestEmptyComposerFocus(): void;
  clearEmptyComposerFocus(): void;
  /** Whether this composer is the one that was asked for; only one is ever told so. Null is that of a new chat. */
  consumeComposerFocus(chatId: string | null): boolean;
  setActiveDesktopPage(page: DesktopPage): void;
  openSettingsPage(sectionId?: string | null): void;
  setSidebarCollapsed(collapsed: boolean): void;
  setViewMode(mode: ShellState["viewMode"]): void;
  setWorkspaceFocusTarget(target: ShellState["workspaceFocusTarget"]): void;
  setDetailPanelFocusView(view: ShellState["detailPanelFocusView"]): void;
  setRightPanelOpen(open: boolean): void;
  setRightPanelTab(tab: ShellState["rightPanelTab"]): void;
  toggleArrangementView(): void;
  toggleDetailPanel(): void;
  toggleTracksPanel(): void;
  toggleChatPanel(): void;
  /** For whoever has chosen a chat, which may be hidden since the last time. */
  showChat(): void;
  toggleRightPanel(): void;
  /** Does nothing while the detail panel is hidden. */
  setDetailPanelViewMode(mode: DetailViewMode): void;
  setDetailPanelVisibility(change: Partial<DetailViewVisibility>): void;
  /** Brings them into view, whatever is shown in their place. */
  showEditors(): void;
  /** Opens the detail panel for it. */
  showDetailView(view: ShellState["detailPanelFocusView"]): void;
  showMixView(): void;
  setFileBrowserOpen(open: boolean): void;
  toggleFileBrowser(): void;
  openModal(id: ModalId): void;
  closeModal(id: ModalId): void;
  requestPianoRollFocus(trackId: string, reason?: string): void;
  /** With an id, only if that request is still the newest. */
  clearPianoRollFocus(requestId?: number): void;
  /** Shows the choice of the format for exports. */
  requestExportFormat(): void;
  clearExportFormatRequest(requestId: number): void;
}

type Flag = {
  [Key in keyof ShellState]: ShellState[Key] extends boolean ? Key : never;
}[keyof ShellState];

export const { slice: shellSlice, store: shellStore } = defineStoreSlice<ShellState>("shell", (set, get) => {
  const toggle = (flag: Flag) => () => set((state) => ({ [flag]: !state[flag] }));
  const setModal = (id: ModalId, open: boolean) => set(({ modals }) => ({ modals: { ...modals, [id]: open } }));
  return {
    selectedContextArea: null,
    areTracksMeant: false,
    activeDesktopPage: "workspace",
    sidebarCollapsed: false,
    composerFocusChatId: null,
    pendingSettingsSectionId: null,
    viewMode: "workspace",
    workspaceFocusTarget: "piano-roll",
    arrangementViewVisible: true,
    detailPanelVisible: true,
    ...detailViewVisibility("clip"),
    detailPanelFocusView: "clip",
    tracksPanelVisible: true,
    rightPanelOpen: false,
    rightPanelTab: "workspace",
    modals: {},
    pianoRollFocusRequest: null,
    exportFormatRequest: null,
    ...readPanelLayout(),

    setSelectedContextArea: (selectedContextArea) =>
      set(({ areTracksMeant }) => ({
        selectedContextArea,
        areTracksMeant: isOfEditors(selectedContextArea) ? selectedContextArea === "tracks" : areTracksMeant,
      })),
    setPanelSize(key, size) {
      set(({ panelSizes }) => ({ panelSizes: { ...panelSizes, [key]: size } }));
      if (isPersistedPanelSize(key)) writePanelLayout(get());
    },

    requestComposerFocus: (composerFocusChatId) => set({ composerFocusChatId }),
    requestEmptyComposerFocus: () => set({ composerFocusChatId: "" }),
    clearEmptyComposerFocus() {
      if (get().composerFocusChatId === "") set({ composerFocusChatId: null });
    },
    consumeComposerFocus(chatId) {
      if (chatId === "" || get().composerFocusChatId !== (chatId ?? "")) return false;
      set({ composerFocusChatId: null });
      return true;
    },

    setActiveDesktopPage: (activeDesktopPage) =>
      set({ activeDesktopPage, ...(activeDesktopPage === "settings" && { pendingSettingsSectionId: null }) }),
    openSettingsPage: (pendingSettingsSectionId = null) =>
      set({ activeDesktopPage: "settings", pendingSettingsSectionId }),
    // Other pages put their own navigation into the sidebar, and need it open.
    setSidebarCollapsed(sidebarCollapsed) {
      if (get().activeDesktopPage === "workspace") set({ sidebarCollapsed });
    },
    setViewMode: (viewMode) => set({ viewMode }),
    setWorkspaceFocusTarget: (workspaceFocusTarget) => set({ workspaceFocusTarget }),
    setDetailPanelFocusView: (detailPanelFocusView) => set({ detailPanelFocusView }),
    setRightPanelOpen: (rightPanelOpen) => set({ rightPanelOpen }),
    setRightPanelTab: (rightPanelTab) => set({ rightPanelTab }),

    toggleArrangementView: toggle("arrangementViewVisible"),
    toggleDetailPanel: toggle("detailPanelVisible"),
    toggleTracksPanel: toggle("tracksPanelVisible"),
    toggleChatPanel() {
      // Without the side panel, the chat is all there is to see.
      set(({ chatPanelVisible, rightPanelOpen }) => ({
        chatPanelVisible: rightPanelOpen && !chatPanelVisible,
        rightPanelOpen: true,
      }));
      writePanelLayout(get());
    },
    showChat() {
      get().setActiveDesktopPage("workspace");
      // The falling notes leave no room for it.
      set({ viewMode: "workspace", chatPanelVisible: true });
      writePanelLayout(get());
    },
    toggleRightPanel: toggle("rightPanelOpen"),

    setDetailPanelViewMode(mode) {
      if (!get().detailPanelVisible) return;
      const takesFocus = mode === "clip" || mode === "device";
      set({ ...detailViewVisibility(mode), ...(takesFocus && { detailPanelFocusView: mode }) });
    },
    setDetailPanelVisibility: (change) => set(change),
    showEditors: () =>
      set({ activeDesktopPage: "workspace", viewMode: "workspace", rightPanelOpen: true, rightPanelTab: "workspace" }),
    showDetailView: (view) =>
      set({ detailPanelVisible: true, ...detailViewVisibility(view), detailPanelFocusView: view }),
    showMixView: () => set({ detailPanelVisible: true, ...detailViewVisibility("mix") }),

    setFileBrowserOpen(fileBrowserOpen) {
      set({ fileBrowserOpen, ...(fileBrowserOpen && { rightPanelOpen: true, rightPanelTab: "workspace" }) });
      writePanelLayout(get());
    },
    toggleFileBrowser() {
      const { fileBrowserOpen, rightPanelOpen, setFileBrowserOpen } = get();
      setFileBrowserOpen(!(fileBrowserOpen && rightPanelOpen));
    },

    openModal: (id) => setModal(id, true),
    closeModal: (id) => setModal(id, false),

    requestPianoRollFocus: (trackId, reason = "preview") =>
      set({ pianoRollFocusRequest: { trackId, reason, id: Date.now() } }),
    clearPianoRollFocus(requestId) {
      const isNewest = requestId === undefined || requestId === get().pianoRollFocusRequest?.id;
      if (isNewest) set({ pianoRollFocusRequest: null });
    },
    requestExportFormat() {
      // The format is chosen in the arrangement's toolbar.
      get().showEditors();
      set({ exportFormatRequest: { id: Date.now() }, arrangementViewVisible: true, tracksPanelVisible: true });
    },
    clearExportFormatRequest(requestId) {
      if (requestId === get().exportFormatRequest?.id) set({ exportFormatRequest: null });
    },
  };
});

const isOfEditors = (area: ContextArea | null): boolean =>
  area === "tracks" || area === "arrangement" || area === "piano-roll";
