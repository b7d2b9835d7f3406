/*
 * Draws the popup in which a sound is searched, auditioned and chosen, and handles its keys. On
 * each render browserView turns the options, the place and the query into the lists to show, and
 * findActiveOption picks the highlighted row from them. The place and the selection belong to the
 * caller and change through callbacks, while the query, the highlight and the question about a
 * user preset live here and are gone once the popup is unmounted. Highlighting and scrolling are
 * separate steps: a handler sets the active option, then a new wanted object if the row must come
 * into view.
 */
import { shellStore } from "@corvane/page/appState";
import {
  Button,
  Icon,
  IconButton,
  isLeftByTab,
  SegmentedTabs,
  ThemedPortal,
  useAnchoredPopupPosition,
  useEscapeKey,
} from "@corvane/page/ui";
import { instrumentInstallService } from "@corvane/playback/library";
import type { DeviceKind } from "@corvane/sound-catalog";
import { type KeyboardEvent, type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { canAuditionOption } from "../audition/auditionRules.ts";
import { useInstrumentAudition } from "../audition/useInstrumentAudition.ts";
import type { InstrumentOption } from "../catalog/instrumentOptions.ts";
import { InstrumentOptionRow } from "../rows/InstrumentOptionRow.tsx";
import { UserPresetOptionRow } from "../rows/UserPresetOptionRow.tsx";
import { reportUnreadableLibrary } from "../userPresets/userPresetLibrary.ts";
import { useUserPresetActions } from "../userPresets/useUserPresetActions.ts";
import {
  type ActiveOption,
  type BrowserOptions,
  type BrowserPlace,
  browserView,
  findActiveOption,
  placeOfOption,
} from "./browserPlace.ts";
import { readLastPreset } from "./lastPresets.ts";
import { isFactoryOption, stepOptionIndex } from "./optionLists.ts";
import { instrumentOptionElementId } from "./shownSelection.ts";
import type { useInstrumentSelectActions } from "./useInstrumentSelectActions.ts";

/**
 * Gives the order of the tabs, and also that of the buttons that offer matches in other tabs.
 */
const TABS: readonly { readonly value: DeviceKind; readonly label: string }[] = [
  { value: "synth", label: "Synth" },
  { value: "sampler", label: "Sampler" },
  { value: "drums", label: "Drums" },
];

interface InstrumentBrowserProps {
  readonly trigger: RefObject<HTMLElement | null>;
  readonly popup: RefObject<HTMLDivElement | null>;
  readonly label: string;
  /**
   * May be a choice that the track hasn't taken on yet, since the selector passes its pending id
   * first.
   */
  readonly selectedId: string;
  readonly options: BrowserOptions;
  readonly place: BrowserPlace;
  readonly onPlaceChange: (place: BrowserPlace) => void;
  readonly actions: ReturnType<typeof useInstrumentSelectActions>;
  /** Why the last choice failed. */
  readonly error: string | null;
  readonly onChoose: (option: InstrumentOption) => void;
  /** Chosen to be heard: the browser stays open. */
  readonly onStep: (option: InstrumentOption) => void;
  /**
   * Closes without moving the focus, unlike onEscape, which hands it back to the trigger.
   */
  readonly onClose: () => void;
  readonly onEscape: () => void;
  readonly onSaveCurrentAsNew?: () => void;
}

/** What is asked about one of the user's presets, in its row. */
type PresetQuestion =
  | { readonly kind: "rename"; readonly id: string; readonly name: string }
  | { readonly kind: "delete"; readonly id: string };

export function InstrumentBrowser(props: InstrumentBrowserProps) {
  const { trigger, popup, selectedId, options, place, onPlaceChange, actions, onClose } = props;
  const [query, setQuery] = useState("");
  // Holds the query and selection it was set under, so it lapses by itself when either changes: a
  // row highlighted under "pa" no longer counts once the query is "pad", and the selected row or
  // else the first one takes over.
  const [active, setActive] = useState<ActiveOption | null>(null);
  const [question, setQuestion] = useState<PresetQuestion | null>(null);
  /** A new object asks for the active row to be brought into view. */
  const [wanted, setWanted] = useState({ takesFocus: false });
  const search = useRef<HTMLInputElement>(null);
  const list = useRef<HTMLDivElement>(null);
  const userPresets = useUserPresetActions();
  const audition = useInstrumentAudition();
  const { position } = useAnchoredPopupPosition(true, trigger, popup);

  const view = browserView(options, place, query);
  const activeOption = findActiveOption(view.shown, active, { query, selectedId });
  // Highlights without scrolling, because it leaves wanted alone. Hovering over a row therefore
  // doesn't move the list under the pointer.
  const activate = ({ id }: InstrumentOption) => setActive({ id, query, selectedId });
  const elsewhere = query.trim() && view.shown.length === 0 ? matchesElsewhere(options, place, query) : [];
  const isOnUserList = place.tab === "synth" && place.isUserList;

  useEscapeKey(props.onEscape);
  useEscapeKey(endQuestion, { when: question !== null });
  // The trigger counts as inside. Otherwise a press on it would close the popup at pointer down,
  // and the click that follows would find it closed and open it again. Watching stops while a
  // download waits to be confirmed, so answering that question doesn't close the browser.
  useOutsidePress(actions.pendingConfirm === null, [trigger, popup], onClose);
  useLayoutEffect(() => search.current?.focus({ preventScroll: true }), []);
  // Taken out so that the effect depends on the function, not on the whole userPresets object. The
  // library is read when the popup opens on the synth tab and again on each return to it.
  const { refresh } = userPresets;
  useEffect(() => {
    if (place.tab === "synth") refresh().catch(reportUnreadableLibrary);
  }, [place.tab, refresh]);
  // Another list begins at its top.
  useLayoutEffect(() => {
    if (list.current) list.current.scrollTop = 0;
  }, [query, place]);
  // Has to come after the effect that resets the scroll position. When an arrow key leads into
  // another category, place and wanted change in the same render: first the new list goes to its
  // top, then the row is brought into view. In the other order the reset would undo the scrolling.
  useLayoutEffect(() => {
    const row = list.current?.querySelector<HTMLElement>("[data-active-option]");
    row?.scrollIntoView({ block: "nearest" });
    if (wanted.takesFocus) row?.focus({ preventScroll: true });
  }, [wanted]);

  // The form or the buttons that had the focus vanish with the question, so the focus goes to the
  // active row.
  function endQuestion() {
    setQuestion(null);
    setWanted({ takesFocus: true });
  }
  // The option can lie outside the shown list when the keys run on from one sampler category into
  // the next. The place then moves to the option's category, so that the row exists by the time
  // the effect looks for it.
  function goTo(option: InstrumentOption) {
    if (!view.shown.includes(option)) onPlaceChange({ ...place, ...placeOfOption(option) });
    activate(option);
  }
  function showTab(tab: DeviceKind) {
    const last = readLastPreset(tab);
    const ofTab = tab === "sampler" ? Object.values(options.sampler).flat() : options[tab];
    const option = ofTab.find(({ id }) => id === last);
    onPlaceChange({ ...place, tab, ...(option && placeOfOption(option)) });
    setActive(option ? { id: option.id, query, selectedId } : null);
    setWanted({ takesFocus: false });
    // The next arrow goes on in the list. Who came to this tab by arrow key stays on it.
    search.current?.focus();
  }
  function step(direction: "previous" | "next") {
    const { stepOrder } = view;
    if (stepOrder.length === 0) return;
    // Counts from the selected sound, not from the highlighted one, which may have moved with the
    // mouse. It is -1 when the search leaves the selected sound out, or when that sound belongs to
    // another tab.
    const at = stepOrder.findIndex(({ id }) => id === selectedId);
    const option = stepOrder[stepOptionIndex(stepOrder.length, at, direction)];
    onPlaceChange({ ...place, ...placeOfOption(option) });
    // Recorded under the id that onStep is about to select. With the present selectedId the
    // highlight would lapse as soon as the selection changed.
    setActive({ id: option.id, query, selectedId: option.id });
    setWanted({ takesFocus: false });
    props.onStep(option);
  }
  function onListKey(event: KeyboardEvent) {
    const direction = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const isInSearch = event.target === search.current;
    // A space typed in the search field is text; on a row it chooses, as Enter does. Other keys
    // pass through untouched, so typing goes on working.
    if (!direction && event.key !== "Enter" && (event.key !== " " || isInSearch)) return;
    event.preventDefault();
    event.stopPropagation();
    if (!direction) {
      if (activeOption) props.onChoose(activeOption);
      return;
    }
    // Held at both ends, without wrapping: among 5 options, down from index 4 gives min(4, 5) = 4,
    // and up from 0 gives max(0, -1) = 0. With no active option, at is -1 and down leads to index
    // 0. An empty order gives index -1 and so no option.
    const at = activeOption ? view.order.indexOf(activeOption) : -1;
    const option = view.order[Math.min(view.order.length - 1, Math.max(0, at + direction))];
    if (!option) return;
    goTo(option);
    setWanted({ takesFocus: true });
  }

  // Called as a plain function. As a component defined in here it would be a new type on each
  // render, and the rows would be mounted anew and lose their focus.
  function row(option: InstrumentOption) {
    const shared = {
      option,
      optionId: instrumentOptionElementId(option.id),
      isSelected: option.id === selectedId,
      isActive: option === activeOption,
      onSelect: () => props.onChoose(option),
      onMouseEnter: () => activate(option),
      onFocus: () => activate(option),
      onRowKeyDown: onListKey,
      onAudition: () =>
        void audition.auditionPreset(option.id, { synthPatch: userPresets.byId.get(option.id)?.payload.patch }),
      auditionDisabled: !canAuditionOption(option, instrumentInstallService.isInstalled),
      isAuditioning: audition.isAuditioning(option.id),
    };
    const { id, instrumentId, label } = option;
    if (!option.isUserPreset) {
      return (
        <InstrumentOptionRow
          key={id}
          {...shared}
          isActionBusy={actions.isActionBusy(instrumentId)}
          onDownload={() => void actions.downloadInstrument(instrumentId, label)}
          onRemove={() => void actions.removeInstrumentDownload(instrumentId)}
        />
      );
    }
    // There is one question for the whole list, so asking about a second preset drops the first.
    const asked = question?.id === id ? question : null;
    const name = asked?.kind === "rename" ? asked.name : "";
    return (
      <UserPresetOptionRow
        key={id}
        {...shared}
        busy={userPresets.busyId === id}
        renaming={asked?.kind === "rename"}
        renameValue={name}
        confirmingDelete={asked?.kind === "delete"}
        onRenameValueChange={(text) => setQuestion({ kind: "rename", id, name: text })}
        onRenameStart={() => setQuestion({ kind: "rename", id, name: label })}
        onRenameSubmit={() => {
          // The form closes before the renaming is done. The name still comes from this render, so
          // clearing the question doesn't lose it; " Pad " is passed on as "Pad".
          endQuestion();
          void userPresets.rename(id, name.trim());
        }}
        onRenameCancel={endQuestion}
        onDuplicate={() => void userPresets.duplicate(id)}
        onExport={() => void userPresets.exportPreset(id)}
        onDeleteRequest={() => setQuestion({ kind: "delete", id })}
        onDeleteConfirm={() => {
          endQuestion();
          void userPresets.deletePreset(id);
        }}
        onDeleteCancel={endQuestion}
      />
    );
  }

  const libraryError = isOnUserList ? userPresets.libraryError : null;
  // One message at a time: the first that isn't null or undefined wins, with a failed preset
  // action ahead of the audition, the last choice and the library.
  const alert = userPresets.actionError ?? audition.auditionError ?? props.error ?? libraryError;
  const isLibraryEmpty = isOnUserList && userPresets.envelopes.length === 0;
  return (
    <ThemedPortal>
      <div
        ref={popup}
        role="dialog"
        aria-label="Instrument browser"
        id="instrument-selector-popup"
        className="agent-pop-in float popup instrument-browser"
        style={{ top: position.top, left: position.left, maxHeight: position.maxHeight }}
        // Tab then goes on beside the button that has opened it.
        onKeyDownCapture={(event) => isLeftByTab(event.currentTarget, event) && props.onEscape()}
      >
        <header>
          <b className="strong cut grow" title={props.label}>
            {props.label}
          </b>
          <IconButton icon="chevron-left" label="Previous instrument" onClick={() => step("previous")} />
          <IconButton icon="chevron-right" label="Next instrument" onClick={() => step("next")} />
        </header>
        <span className="field">
          <Icon name="search" size={14} />
          <input
            ref={search}
            aria-label="Search sounds"
            placeholder="Search sounds"
            value={query}
            onChange={({ currentTarget }) => setQuery(currentTarget.value)}
            onKeyDown={onListKey}
          />
        </span>
        <SegmentedTabs ariaLabel="Instrument device kinds" options={TABS} value={place.tab} onChange={showTab} />
        {alert && (
          <p role="alert" className="browser-alert">
            {alert}
          </p>
        )}
        <div className={`browser-columns ${view.categories.length > 0 ? "" : "single"}`}>
          {view.categories.length > 0 && (
            <nav aria-label={view.categoriesLabel} className="scroll">
              {view.categories.map((category) => (
                <button
                  key={category.label}
                  type="button"
                  className="row ring-in"
                  aria-current={category.isActive || undefined}
                  onClick={() => {
                    onPlaceChange({ ...place, ...category.place });
                    search.current?.focus();
                  }}
                >
                  <span className="cut">{category.label}</span>
                </button>
              ))}
            </nav>
          )}
          {view.shown.length === 0 ? (
            <div className="browser-empty">
              {!libraryError && <p>{isLibraryEmpty ? "No user presets yet." : "No presets match that search."}</p>}
              {elsewhere.map(({ value, label, count }) => (
                <Button key={value} size="toolbar" onClick={() => showTab(value)}>
                  Show {count} in {label}
                </Button>
              ))}
            </div>
          ) : (
            <div ref={list} tabIndex={-1} className="scroll">
              {/* Only the sounds belong to it: the buttons in their rows stand beside them. */}
              <div
                role="listbox"
                aria-label={view.listLabel}
                aria-activedescendant={activeOption && instrumentOptionElementId(activeOption.id)}
                aria-owns={view.shown.map(({ id }) => instrumentOptionElementId(id)).join(" ")}
                tabIndex={-1}
              />
              {view.shown.flatMap((option, index) => {
                // With user A, user B, factory C and factory D shown, the heading goes above C
                // alone. At index 0 there is no row before, so a list that begins with factory
                // sounds gets no heading there.
                const startsFactory = isFactoryOption(option) && view.shown[index - 1]?.isUserPreset;
                const heading = (
                  <div key="factory" role="presentation" className="browser-heading">
                    Factory
                  </div>
                );
                return startsFactory ? [heading, row(option)] : row(option);
              })}
            </div>
          )}
        </div>
        <footer>
          {isOnUserList && (
            <Button
              variant="ghost"
              size="toolbar"
              disabled={userPresets.busyId !== null}
              onClick={() => void userPresets.importPreset()}
            >
              Import…
            </Button>
          )}
          {isOnUserList && props.onSaveCurrentAsNew && (
            <Button
              variant="ghost"
              size="toolbar"
              onClick={() => {
                onClose();
                props.onSaveCurrentAsNew?.();
              }}
            >
              Save current as new…
            </Button>
          )}
          <span className="grow" />
          <Button
            variant="ghost"
            size="toolbar"
            onClick={() => {
              onClose();
              shellStore.getState().setActiveDesktopPage("instruments");
            }}
          >
            Manage instruments…
          </Button>
        </footer>
      </div>
    </ThemedPortal>
  );
}

/** The other tabs that have what is searched for. */
const matchesElsewhere = (options: BrowserOptions, place: BrowserPlace, query: string) =>
  TABS.filter(({ value }) => value !== place.tab)
    .map((tab) => ({ ...tab, count: browserView(options, { ...place, tab: tab.value }, query).stepOrder.length }))
    .filter(({ count }) => count > 0);

/** The menus of the rows lie elsewhere on the page, and so does what is asked about them. */
function useOutsidePress(isWatching: boolean, inside: readonly RefObject<HTMLElement | null>[], onPress: () => void) {
  // Holds the newest refs and callback, so the listener needn't be replaced when a render passes a
  // new array or function.
  const latest = useRef({ inside, onPress });
  useEffect(() => {
    latest.current = { inside, onPress };
  });
  useEffect(() => {
    if (!isWatching) return undefined;
    const onPointerDown = ({ target }: PointerEvent) => {
      const pressed = target as Element;
      const isInside = latest.current.inside.some(({ current }) => current?.contains(pressed));
      if (!isInside && !pressed.closest("[role=menu], [aria-modal]")) latest.current.onPress();
    };
    // In the capture phase on window, the press is heard even if an element under it stops the
    // event. The removal has to name the same phase, or the listener would stay.
    window.addEventListener("pointerdown", onPointerDown, { capture: true });
    return () => window.removeEventListener("pointerdown", onPointerDown, { capture: true });
  }, [isWatching]);
}
