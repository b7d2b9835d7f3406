/*
 * Draws the page on which instruments are searched, browsed by category, downloaded and removed. A
 * hook supplies the catalog rows and the actions, and a pure function turns those rows, the search
 * text and the chosen category into what is listed, anew on each render. The page component holds
 * just the search text and the chosen category as state and hands them down to the sidebar, which
 * reports back through callbacks. Installs that change reach the page as new values from the hook,
 * so nothing about them is stored here.
 */
import { shellStore } from "@corvane/page/appState";
import { PageSearchField, SettingsActionRow, SettingsGroup, SettingsLayout } from "@corvane/page/settings";
import { Button, Icon } from "@corvane/page/ui";
import { instrumentInstallService } from "@corvane/playback/library";
import { GM_INSTRUMENT_CATEGORY_LABELS, type GmInstrumentCategory } from "@corvane/sound-catalog";
import { type CSSProperties, useState } from "react";
import { InstrumentRow } from "./InstrumentRow.tsx";
import { formatByteSize, type InstrumentLists, listInstruments } from "./instrumentLists.ts";
import { type StarterPackProgress, useInstrumentManager } from "./useInstrumentManager.ts";
import "./instruments.css";

/** The page on which instruments are downloaded and removed. */
export function InstrumentManager() {
  // The actions return promises that the click handlers drop with `void`. Their progress comes
  // back through `isRefreshing`, `installingId` and `removingId`.
  const manager = useInstrumentManager();
  const { rows: catalog, totalBytes, starterPack, isRefreshing, installingId, removingId } = manager;
  const [searchText, setSearchText] = useState("");
  // May name a category that the catalog has nothing in, or one without hits. What is really on
  // show is `lists.selected`.
  const [chosen, setChosen] = useState<GmInstrumentCategory>("piano");
  // With "piano" chosen and "upright" typed, a catalog whose one hit is a bass gives "bass" as
  // `selected`, and the state is set to that during render. React then renders again at once. This
  // ends after one round, because a category that was returned is returned again when it is passed
  // in as the chosen one.
  const lists = listInstruments(catalog, searchText, chosen);
  // The list stays where the search has led.
  if (lists.selected !== chosen) setChosen(lists.selected);
  // A text of nothing but blanks counts as no search, so the heading keeps the category's name and
  // no category gets disabled. The field itself keeps the text as typed.
  const query = searchText.trim();
  const refresh = () => void manager.refreshCatalog();
  // Reads "0 B" until the first load is done, as the total is 0 up to then. The sidebar and the
  // storage row show this same text.
  const size = formatByteSize(totalBytes);
  return (
    <SettingsLayout
      sidebar={
        <Navigation
          lists={lists}
          searchText={searchText}
          size={size}
          onSearch={setSearchText}
          onSelect={setChosen}
          isSearching={!!query}
        />
      }
    >
      <section className="settings-section" aria-label="Instruments">
        <header>
          <div className="grow">
            <h2>{query ? "Search results" : GM_INSTRUMENT_CATEGORY_LABELS[lists.selected]}</h2>
            <p>Download, remove, and manage locally installed instruments.</p>
          </div>
          <Button variant="ghost" disabled={isRefreshing} onClick={refresh}>
            <Icon name="refresh-cw" size={14} className={isRefreshing ? "spin" : ""} />
            Refresh catalog
          </Button>
          <Button onClick={() => void manager.installStarterPack()}>Install starter pack</Button>
        </header>
        {starterPack && (starterPack.isDownloading || starterPack.queue.length > 0) && (
          <StarterPackBox progress={starterPack} />
        )}
        {lists.rows.length > 0 && (
          <ul className="card instrument-list">
            {lists.rows.map((row) => (
              <InstrumentRow
                key={row.id}
                row={row}
                busy={{ installingId, removingId }}
                onDownload={() => void manager.download(row)}
                onRemove={() => void manager.remove(row)}
              />
            ))}
          </ul>
        )}
        {manager.isLoaded && lists.rows.length === 0 && (
          <NoInstruments
            query={query}
            isCatalogEmpty={catalog.length === 0}
            onClear={() => setSearchText("")}
            onRefresh={refresh}
          />
        )}
        <SettingsGroup label="Storage">
          <SettingsActionRow
            title="Downloaded instruments"
            description={`${size} on this computer. Tracks using a removed instrument stay pinned until you reinstall it.`}
            action={<Button onClick={() => void manager.removeAll()}>Remove downloaded</Button>}
          />
        </SettingsGroup>
      </section>
    </SettingsLayout>
  );
}

/**
 * The sidebar has no state of its own. It gets the finished lists and passes clicks and typing on
 * to the page.
 */
interface NavigationProps {
  readonly lists: InstrumentLists;
  readonly searchText: string;
  /**
   * Tells a count of zero that comes from a search from one that doesn't. Only the former disables
   * a button.
   */
  readonly isSearching: boolean;
  /** What the downloads take. */
  readonly size: string;
  readonly onSearch: (text: string) => void;
  readonly onSelect: (category: GmInstrumentCategory) => void;
}

/**
 * Without a search the counts are those of whole categories; with one they are the number of hits.
 * A category without hits is disabled while searching, since choosing it would have no lasting
 * effect: the listing would lead straight back to a category that has some.
 */
function Navigation({ lists, searchText, isSearching, size, onSearch, onSelect }: NavigationProps) {
  return (
    <div className="settings-sidebar">
      <button
        type="button"
        className="row ring-in"
        aria-label="Back to workspace"
        onClick={() => shellStore.getState().setActiveDesktopPage("workspace")}
      >
        <Icon name="arrow-left" size={14} />
        Back
      </button>
      <PageSearchField label="Search instruments" value={searchText} onChange={onSearch} />
      <nav aria-label="Instrument categories" className="instrument-categories">
        {lists.categories.map(({ id, matchCount }) => (
          <button
            key={id}
            type="button"
            className="row ring-in"
            disabled={isSearching && matchCount === 0}
            aria-current={id === lists.selected ? "page" : undefined}
            onClick={() => onSelect(id)}
          >
            <span className="cut grow">{GM_INSTRUMENT_CATEGORY_LABELS[id]}</span>
            <span className="label num">{matchCount}</span>
          </button>
        ))}
      </nav>
      <footer className="instrument-storage">
        <span className="label grow">Storage used</span>
        <span className="num">{size}</span>
      </footer>
    </div>
  );
}

/**
 * Is shown while a download runs or ids still wait in the queue. The cancel function is handed
 * over without its object, so it has to work without `this`, and it gets the click event as its
 * argument.
 */
function StarterPackBox({ progress }: { progress: StarterPackProgress }) {
  const { installedCount, total, queue } = progress;
  // Counts whole instruments, not the progress within one. With 3 of 8 installed, 37.5 is rounded
  // to 38, which goes to `aria-valuenow` as it is and to the style as 0.38. `total` has to be
  // above zero, as it is the divisor.
  const share = Math.round((installedCount / total) * 100);
  return (
    <div className="card starter-pack">
      <div>
        <span className="grow">
          Starter pack: {installedCount}/{total} installed
          {queue.length > 0 && <span className="label"> · downloading {queue[0]}</span>}
        </span>
        <Button variant="ghost" size="toolbar" onClick={instrumentInstallService.cancelStarterPackQueue}>
          Cancel downloads
        </Button>
      </div>
      <div
        role="progressbar"
        aria-label="Starter pack"
        aria-valuenow={share}
        className="progress"
        style={{ "--at": share / 100 } as CSSProperties}
      />
    </div>
  );
}

interface NoInstrumentsProps {
  /** Without the blanks around it. */
  readonly query: string;
  /**
   * Goes by the whole catalog, whatever the search or the category.
   */
  readonly isCatalogEmpty: boolean;
  readonly onClear: () => void;
  readonly onRefresh: () => void;
}

/**
 * Is rendered only once the first load is done, so a page that is still loading doesn't claim to
 * be empty. An empty catalog decides the heading and the advice even when there is a query. The
 * button goes by the query alone.
 */
function NoInstruments({ query, isCatalogEmpty, onClear, onRefresh }: NoInstrumentsProps) {
  const heading = query ? `No instruments match “${query}”` : "No instruments in this category";
  return (
    <div role="status" className="empty instrument-none">
      <h2>{isCatalogEmpty ? "No instruments yet" : heading}</h2>
      <p>
        {isCatalogEmpty
          ? "Refresh the catalog, or install the starter pack to get a first set of sounds."
          : "Try a different search, or pick another category."}
      </p>
      {query ? <Button onClick={onClear}>Clear search</Button> : <Button onClick={onRefresh}>Refresh catalog</Button>}
    </div>
  );
}
