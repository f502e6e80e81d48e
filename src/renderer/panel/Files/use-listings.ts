// The listings of the open folders, and the answer to the search text.

import { errorMessage } from "@tolvan-ai/base/portable";
import { useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { collapse, parentOf, updateFilesView } from "../../files/files-view";
import { request } from "../../request";
import { useReport, useSearch } from "../../ui";
import type { Listings } from "./tree-lines";

const SEARCH_DEBOUNCE_MS = 150;

interface OpenFolders {
  readonly listings: Listings;
  /** Why the top folder could not be read, until it can. */
  readonly failure: string | null;
  /** Reads the open folders again, or those of them that `only` holds. */
  readonly reload: (only?: ReadonlySet<string>) => void;
}

export function useListings(sessionId: string, expanded: ReadonlySet<string>): OpenFolders {
  const [failure, setFailure] = useState<string | null>(null);
  const [listings, setListings] = useState<Listings>(new Map());
  /** The folders that are being read, and whether each has changed meanwhile. */
  const reading = useRef(new Map<string, boolean>());
  const wasOpen = useRef<ReadonlySet<string>>(new Set());

  /** One reading at a time, and each shows: under a busy build, changes may come faster than answers. */
  function load(path: string): void {
    const busy = reading.current.has(path);
    reading.current.set(path, busy);
    if (busy) return;
    void request("files.list", { sessionId, path })
      .then(
        (listing) => setListings((known) => new Map(known).set(path, listing)),
        (error: unknown) => reading.current.get(path) || lose(path, error),
      )
      .then(() => {
        const changed = reading.current.get(path);
        reading.current.delete(path);
        if (changed) load(path);
      });
  }

  /** A folder that cannot be read has mostly just been deleted. */
  function lose(path: string, error: unknown): void {
    setListings((known) => new Map([...known].filter(([folder]) => folder !== path)));
    if (path === "") setFailure(errorMessage(error));
    else updateFilesView(sessionId, (view) => collapse(view, path));
  }

  // Changes inside a closed folder are not followed, so its old listing shows only until the new one is there.
  const loadOpened = useEffectEvent((open: ReadonlySet<string>) => {
    for (const path of open) if (!wasOpen.current.has(path)) load(path);
    wasOpen.current = open;
  });
  useEffect(() => loadOpened(new Set(["", ...expanded])), [expanded]);

  function reload(only?: ReadonlySet<string>): void {
    for (const place of wasOpen.current) {
      // Where a link leads shows only in the paths of its entries, so an empty folder may be any.
      const first = listings.get(place)?.entries[0];
      if (!only || !first || only.has(place) || only.has(parentOf(first.path))) load(place);
    }
  }
  return { listings, failure: listings.has("") ? null : failure, reload };
}

/** The session's files that match a query; null for a blank one, and until the first answer. */
export function useSearchResults(sessionId: string, query: string): readonly string[] | null {
  const report = useReport();
  const ask = useMemo(
    () => (query === "" ? null : () => request("files.search", { sessionId, query })),
    [sessionId, query],
  );
  return useSearch(ask, SEARCH_DEBOUNCE_MS, report);
}
