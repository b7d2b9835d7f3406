/*
 * Shows the navigation of the settings: a way back, a search field, the sections under their group
 * labels and an optional footer. It keeps no state of its own: the query and the active section
 * come in as props, and typing, clearing and choosing go out through callbacks. The search isn't
 * carried out here, so the rows change only once the caller passes other sections.
 */
import "./settings.css";
import { type ReactNode, useId } from "react";
import { IconButton } from "../../ui/Button.tsx";
import { Icon } from "../../ui/Icon.tsx";
import type { SettingsSectionDescriptor, SettingsSectionGroup } from "./settingsSections.tsx";

interface SettingsSidebarProps {
  readonly groups: readonly SettingsSectionGroup[];
  readonly sections: readonly Pick<SettingsSectionDescriptor, "id" | "title" | "group" | "icon">[];
  readonly activeSectionId: string;
  readonly searchQuery: string;
  readonly onSearchQueryChange: (query: string) => void;
  readonly onSectionSelect: (id: string) => void;
  readonly onBack: () => void;
  readonly footer?: ReactNode;
}

export function SettingsSidebar(props: SettingsSidebarProps) {
  const { groups, sections, activeSectionId, searchQuery, onSearchQueryChange, onSectionSelect, onBack } = props;
  // Groups keep the order of `groups`, and the rows within one that of `sections`. A group left
  // without rows is dropped together with its label: given only sections of "preferences", that
  // one label remains. A section whose group isn't listed gets no row.
  const shown = groups
    .map((group) => ({ ...group, sections: sections.filter((section) => section.group === group.id) }))
    .filter((group) => group.sections.length > 0);
  return (
    <div className="settings-sidebar">
      <button type="button" className="row ring-in" onClick={onBack}>
        <Icon name="arrow-left" size={14} />
        Back
      </button>
      <PageSearchField label="Search settings" value={searchQuery} onChange={onSearchQueryChange} />
      <nav aria-label="Settings sections">
        {shown.map(({ id, label, sections: rows }) => (
          <SidebarGroup key={id} label={label}>
            {rows.map((section) => (
              <button
                key={section.id}
                type="button"
                className="row ring-in"
                aria-current={section.id === activeSectionId ? "page" : undefined}
                onClick={() => onSectionSelect(section.id)}
              >
                {section.icon}
                <span className="cut" title={section.title}>
                  {section.title}
                </span>
              </button>
            ))}
          </SidebarGroup>
        ))}
      </nav>
      {props.footer && <footer>{props.footer}</footer>}
    </div>
  );
}

function SidebarGroup({ label, children }: { label: string; children: ReactNode }) {
  // Ties the visible label to the group as its accessible name. Several groups stand on one page,
  // so a fixed id would clash.
  const labelId = useId();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset brings a frame and a layout of its own.
    <div role="group" aria-labelledby={labelId}>
      <div id={labelId} className="settings-sidebar-label">
        {label}
      </div>
      <div className="settings-sidebar-rows">{children}</div>
    </div>
  );
}

interface PageSearchFieldProps {
  /** Its name, and what stands in it while it is empty. */
  readonly label: string;
  readonly value: string;
  readonly onChange: (query: string) => void;
}

/**
 * The clear button shows for any text that isn't empty, even blanks alone, and reports an empty
 * query through the same callback as typing.
 */
export function PageSearchField({ label, value, onChange }: PageSearchFieldProps) {
  return (
    <div className="field settings-search">
      <Icon name="search" size={14} />
      <input
        type="search"
        placeholder={label}
        aria-label={label}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
      {value && <IconButton icon="x" size="row" label="Clear search" onClick={() => onChange("")} />}
    </div>
  );
}
