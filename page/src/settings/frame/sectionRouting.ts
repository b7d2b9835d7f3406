import { useMemo, useState } from "react";

export interface SearchableSection {
  readonly id: string;
  readonly title: string;
  readonly keywords: readonly string[];
}

/** The sections whose title or one of whose keywords holds the whole query. */
function filterSections<Section extends SearchableSection>(
  sections: readonly Section[],
  query: string,
): readonly Section[] {
  const wanted = query.trim().toLowerCase();
  return sections.filter(({ title, keywords }) =>
    [title, ...keywords].some((text) => text.toLowerCase().includes(wanted)),
  );
}

/** The active section, as long as the search keeps it or nothing at all; else the first that it keeps. */
function reachableSectionId(found: readonly SearchableSection[], activeId: string): string {
  return found.length === 0 || found.some(({ id }) => id === activeId) ? activeId : found[0]!.id;
}

interface SectionRouting<Section> {
  readonly activeSectionId: string;
  readonly setActiveSectionId: (id: string) => void;
  readonly searchQuery: string;
  readonly setSearchQuery: (query: string) => void;
  readonly filteredSections: readonly Section[];
  readonly hasSearchResults: boolean;
}

export function useSettingsSectionRouting<Section extends SearchableSection>(
  sections: readonly Section[],
  requestedSectionId: string | null,
): SectionRouting<Section> {
  const requested = sections.find(({ id }) => id === requestedSectionId)?.id;
  const [searchQuery, setSearchQuery] = useState("");
  const [chosenId, setActiveSectionId] = useState(requested ?? "general");
  const [seenRequest, setSeenRequest] = useState(requestedSectionId);
  const filteredSections = useMemo(() => filterSections(sections, searchQuery), [sections, searchQuery]);

  let activeSectionId = chosenId;
  if (requestedSectionId !== seenRequest) {
    setSeenRequest(requestedSectionId);
    activeSectionId = requested ?? chosenId;
  }
  activeSectionId = reachableSectionId(filteredSections, activeSectionId);
  // While rendering, so that no section is shown that is left at once.
  if (activeSectionId !== chosenId) setActiveSectionId(activeSectionId);

  return {
    activeSectionId,
    setActiveSectionId,
    searchQuery,
    setSearchQuery,
    filteredSections,
    hasSearchResults: filteredSections.length > 0,
  };
}
