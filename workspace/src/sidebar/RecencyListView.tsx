/*
 * Draws the sidebar's agents in sections, in the order in which the sections and cards are given.
 * It keeps no state: a click on a section's last button reports the section's id, and the owner
 * passes in sections with more or fewer cards.
 */
import type { RecencySection } from "./recencySections.ts";
import { AgentCardRow } from "./rows/AgentCardRow.tsx";
import type { SidebarRowHost } from "./rows/sidebarRowHost.ts";

interface RecencyListViewProps {
  readonly sections: readonly RecencySection[];
  readonly host: SidebarRowHost;
  /**
   * Null draws no note. The note doesn't replace the sections, so the caller decides that they are
   * empty.
   */
  readonly emptyLabel: string | null;
  readonly onToggleSection: (sectionId: string) => void;
}

/** All agents by when they were last spoken to. */
export function RecencyListView({ sections, host, emptyLabel, onToggleSection }: RecencyListViewProps) {
  return (
    <>
      {emptyLabel && <p className="sidebar-note">{emptyLabel}</p>}
      {sections.map(({ id, label, cards, overflowLabel, overflowName }) => (
        <section key={id} className="agent-section" data-section={id}>
          <h3>{label}</h3>
          {cards.map((card) => (
            <AgentCardRow key={card.id} card={card} host={host} />
          ))}
          {overflowLabel && (
            <button
              type="button"
              className="row ring-in sidebar-more"
              aria-label={overflowName ?? undefined}
              onClick={() => onToggleSection(id)}
            >
              {overflowLabel}
            </button>
          )}
        </section>
      ))}
    </>
  );
}
