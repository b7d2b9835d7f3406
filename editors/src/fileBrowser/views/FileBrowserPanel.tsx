/*
 * Lays out the browser's panel: search field, preview controls, notice, and below them either
 * results, the invitation to add a folder, or the tree. It owns the open menu and the movement of
 * focus between these parts, while folders, search and preview come from the controller and the
 * preview hook. Keys and clicks call their operations, and the new state comes back as props.
 * Since a change of view can remove the element that has the focus, the panel also finds a new
 * place for it.
 */
import { FILE_BROWSER_SEARCH_MAX_QUERY_LENGTH } from "@corvane/agent";
import { goBackFrom } from "@corvane/page/keyboard";
import {
  Button,
  ContextMenu,
  type ContextMenuEntry,
  formatCommandShortcut,
  Icon,
  IconButton,
  useEscapeKey,
} from "@corvane/page/ui";
import { type FocusEvent, type KeyboardEvent, useCallback, useId, useLayoutEffect, useRef, useState } from "react";
import { FilePreviewControls } from "../preview/FilePreviewControls.tsx";
import { isFilePreviewActive } from "../preview/filePreviewPlayer.ts";
import type { FilePreview } from "../preview/useFilePreview.ts";
import type { FileBrowserRow } from "../state/browserRows.ts";
import type { FileBrowserTreeController } from "../state/useFileBrowserTree.ts";
import { useBrowserSearchFocusTarget } from "./browserSearchFocus.ts";
import { FileBrowserResults } from "./FileBrowserResults.tsx";
import { FileBrowserTree } from "./FileBrowserTree.tsx";
import { currentRowElement, isFocusFree } from "./useRowFocus.ts";

const MENU_GAP_PX = 4;

interface FileBrowserPanelProps {
  readonly browser: FileBrowserTreeController;
  readonly onActivate: (rows: readonly FileBrowserRow[]) => void;
  readonly preview: FilePreview;
}

/**
 * The root menu keeps the row it was opened on, so its entry acts on that folder, whatever is
 * selected by then.
 */
type OpenMenu = { readonly x: number; readonly y: number } & (
  | { readonly kind: "add" }
  | { readonly kind: "root"; readonly row: FileBrowserRow }
);

export function FileBrowserPanel({ browser, onActivate, preview }: FileBrowserPanelProps) {
  const { state, search, adding, suggestions, notice } = browser;
  const panel = useRef<HTMLElement>(null);
  const field = useRef<HTMLInputElement>(null);
  const resultsId = useId();
  const [menu, setMenu] = useState<OpenMenu | null>(null);
  // Until the roots are loaded an empty list proves nothing, so the tree is shown and not the
  // invitation.
  const isEmpty = state.rootsLoaded && state.roots.length === 0;
  useBrowserSearchFocusTarget(field);

  // Decides whether Escape is handled here. React's blur bubbles, so a move from one child to
  // another arrives with a relatedTarget inside the panel and keeps this true. A null
  // relatedTarget makes it false.
  const [holdsFocus, setHoldsFocus] = useState(false);
  // The selection that Escape clears belongs to the list on show: the results during a search,
  // otherwise the tree.
  const view = search.active ? search : browser;
  // Worked out on each render. Null means there is nothing to take back, and then the Escape
  // handler is switched off.
  const takeBack = nextEscape();
  useEscapeKey(() => takeBack?.(), { when: holdsFocus && takeBack !== null });

  /** What Escape takes back first. */
  function nextEscape(): (() => void) | null {
    // One step for each press. With a preview active and a query typed, the first Escape stops the
    // preview and the second empties the field. That brings back the tree, so a third clears the
    // selection there, if it has one.
    if (isFilePreviewActive(preview.snapshot)) return preview.stop;
    if (search.query !== "") return clearSearch;
    return view.selectedKeys.size > 0 ? view.clearSelection : null;
  }

  function clearSearch() {
    // The button that clears the search is gone once the query is empty. Moving the focus to the
    // field first keeps it from vanishing with the button.
    field.current?.focus();
    search.setQuery("");
  }

  // Set while NoFolders is being removed and read by the layout effect below in the same commit:
  // React runs the cleanups of layout effects before the new effects. A ref suits this, as no
  // render is wanted.
  const isFocusLost = useRef(false);
  // Must keep its identity. NoFolders has it as a dependency of its effect, and a new function on
  // each render would run that cleanup, and report a loss, while the view is still there.
  const noteLostFocus = useCallback(() => {
    isFocusLost.current = true;
  }, []);
  // Has no dependencies because a change of the ref alone starts nothing. The flag is lowered even
  // when something else has taken the focus, so an old loss cannot pull it back later.
  useLayoutEffect(() => {
    const isLost = isFocusLost.current && isFocusFree();
    isFocusLost.current = false;
    if (!isLost) return;
    const emptyButton = panel.current?.querySelector<HTMLElement>("[data-testid=file-browser-empty-add]");
    // The button for choosing a folder comes first if the empty view is on show, otherwise the
    // current row of the tree or the results.
    (emptyButton ?? currentRowElement(panel.current))?.focus();
  });

  function leaveSearch(event: KeyboardEvent<HTMLElement>) {
    const { key, altKey, metaKey, ctrlKey } = event;
    // With nothing left to take back, the keys mean the music again.
    if (key === "Escape" && !takeBack) goBackFrom(panel.current!);
    // Only ArrowDown leaves the field for the list. With Alt, Meta or Control it keeps its usual
    // meaning.
    if (key !== "ArrowDown" || altKey || metaKey || ctrlKey) return;
    event.preventDefault();
    event.stopPropagation();
    const [first] = search.rows;
    // Without a query the tree is below, and its current row takes the focus with the selection as
    // it was.
    if (!search.active) return currentRowElement(panel.current)?.focus();
    // A search without results has nowhere to go, so the focus stays in the field.
    if (!first) return;
    // Entering the results selects the first one as a plain click would, and then moves the real
    // focus to it.
    search.click(first, "single");
    panel.current?.querySelector<HTMLElement>("[role=option]")?.focus();
  }

  return (
    <section
      ref={panel}
      aria-label="Browser"
      className="file-browser-panel"
      data-own-focus=""
      data-beside-clips="The file browser was clicked last, and no clip or notes. Click those first."
      data-testid="file-browser-panel"
      onContextMenu={(event) => event.preventDefault()}
      onFocus={() => setHoldsFocus(true)}
      onBlur={({ currentTarget, relatedTarget }: FocusEvent) =>
        setHoldsFocus(currentTarget.contains(relatedTarget as Node | null))
      }
    >
      <header className="file-browser-head">
        <div className="field grow">
          <Icon name="search" size={14} />
          {/* biome-ignore lint/a11y/useSemanticElements: a native search field empties itself on Escape, out of turn. */}
          <input
            ref={field}
            role="searchbox"
            aria-label="Search browser"
            aria-controls={search.active ? resultsId : undefined}
            placeholder="Search"
            maxLength={FILE_BROWSER_SEARCH_MAX_QUERY_LENGTH}
            spellCheck={false}
            autoComplete="off"
            data-testid="file-browser-search"
            value={search.query}
            onChange={({ target }) => search.setQuery(target.value)}
            onKeyDown={leaveSearch}
          />
          {search.query === "" ? (
            <kbd className="key">{formatCommandShortcut("file-browser.search")}</kbd>
          ) : (
            <IconButton
              icon="x"
              label="Clear search"
              size="row"
              data-testid="file-browser-search-clear"
              onClick={clearSearch}
            />
          )}
        </div>
        <IconButton
          icon="plus"
          label="Add folder"
          disabled={adding}
          aria-haspopup="menu"
          aria-expanded={menu?.kind === "add"}
          data-testid="file-browser-add-folder"
          onClick={({ currentTarget }) => {
            const { left, bottom } = currentTarget.getBoundingClientRect();
            // The menu opens just under the button: a lower edge at 40 puts it at y = 44.
            setMenu({ kind: "add", x: left, y: bottom + MENU_GAP_PX });
          }}
        />
      </header>
      <FilePreviewControls preview={preview} />
      {notice && (
        <div role="alert" className="file-browser-alert">
          <span className="grow">{notice}</span>
          <IconButton icon="x" label="Dismiss" size="row" onClick={browser.dismissNotice} />
        </div>
      )}
      {search.active ? (
        <FileBrowserResults
          id={resultsId}
          search={search}
          preview={preview.snapshot}
          onExitTop={() => field.current?.focus()}
          onActivate={onActivate}
          onPreview={preview.toggle}
        />
      ) : isEmpty ? (
        <NoFolders browser={browser} onFocusLost={noteLostFocus} />
      ) : (
        <FileBrowserTree
          browser={browser}
          preview={preview.snapshot}
          onRootMenu={(row, x, y) => setMenu({ kind: "root", row, x, y })}
          onActivate={onActivate}
          onPreview={preview.toggle}
          onFocusLost={noteLostFocus}
        />
      )}
      {menu?.kind === "add" && (
        <ContextMenu
          label="Add folder"
          title={suggestions.length > 0 ? "Add folder" : undefined}
          anchor={menu}
          items={addMenuItems(browser)}
          onClose={() => setMenu(null)}
          testId="file-browser-add-menu"
        />
      )}
      {menu?.kind === "root" && (
        <ContextMenu
          label={`${menu.row.name} folder`}
          anchor={menu}
          items={[
            {
              id: "remove",
              label: "Remove",
              icon: "trash-2",
              danger: true,
              // The menu does not wait for the removal; void marks the promise as left alone on
              // purpose.
              onSelect: () => void browser.removeRoot(menu.row.rootId),
            },
          ]}
          onClose={() => setMenu(null)}
          testId="file-browser-folder-menu"
        />
      )}
    </section>
  );
}

/**
 * Choosing a folder comes first, then one entry for each suggestion. While a folder is being added
 * all of them are disabled, so the menu cannot start a second addition.
 */
const addMenuItems = ({
  adding,
  suggestions,
  addRoot,
  addSuggestion,
}: FileBrowserTreeController): readonly ContextMenuEntry[] => [
  { id: "choose", label: "Choose folder…", icon: "folder-open", disabled: adding, onSelect: () => void addRoot() },
  ...suggestions.map(({ id, name }): ContextMenuEntry => {
    // Only the id is handed back; the name is just for the label.
    return { id, label: `Add ${name}`, icon: "folder", disabled: adding, onSelect: () => void addSuggestion(id) };
  }),
];

interface NoFoldersProps {
  readonly browser: FileBrowserTreeController;
  readonly onFocusLost: () => void;
}

function NoFolders({ browser, onFocusLost }: NoFoldersProps) {
  const { adding, suggestions, addRoot, addSuggestion } = browser;
  // The pressed button is off while the user chooses a folder, and loses the focus with that.
  const isLast = useRef(false);
  // The inner function is the cleanup, so the loss is reported when this view goes away. It has to
  // be a layout effect: a passive one could clean up after the panel has already looked at the
  // flag.
  useLayoutEffect(
    () => () => {
      if (isLast.current) onFocusLost();
    },
    [onFocusLost],
  );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only sees where the focus is.
    <div
      className="file-browser-empty scroll"
      data-testid="file-browser-empty"
      onFocus={() => {
        isLast.current = true;
      }}
      onBlur={({ relatedTarget }) => {
        // Without a relatedTarget the focus went to no other element, as when the pressed button
        // is disabled, and this view still counts as its last place. Between two buttons in here,
        // this clears the mark and the focus event that follows sets it again.
        if (relatedTarget) isLast.current = false;
      }}
    >
      <div className="empty">
        <h2>Browse your sounds</h2>
        <p>Add a folder to browse your samples and MIDI, then drag files into the arrangement.</p>
        <Button data-testid="file-browser-empty-add" disabled={adding} onClick={() => void addRoot()}>
          Choose folder…
        </Button>
        {suggestions.length > 0 && (
          <>
            <span className="label file-browser-suggested">Suggested</span>
            {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form. */}
            <div role="group" aria-label="Suggested folders" className="file-browser-suggestions">
              {suggestions.map(({ id, name }) => (
                <Button
                  key={id}
                  variant="ghost"
                  icon="folder"
                  aria-label={`Add ${name}`}
                  data-testid="file-browser-suggestion"
                  disabled={adding}
                  onClick={() => void addSuggestion(id)}
                >
                  <span className="cut">{name}</span>
                </Button>
              ))}
            </div>
          </>
        )}
      </div>
    </div>
  );
}
