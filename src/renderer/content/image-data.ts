// Items only name their images. The pixels are fetched when one shows, and the last few are kept.
import { useEffect, useState } from "react";
import { RecentlyUsed, Results } from "../../shared/recently-used";
import { request } from "../request";

const KEPT = 24;
const KEPT_SHAPES = 1000;

export type ImageState =
  { readonly kind: "loading" } | { readonly kind: "ready"; readonly url: string } | { readonly kind: "gone" };

/**
 * Keyed by session and image id, as `useImage` builds the key.
 */
const urls = new Results<string>(KEPT);

/** By image id; the ratio is width over height. */
export const imageShapes = new RecentlyUsed<{ readonly width: number; readonly ratio: number }>(KEPT_SHAPES);

async function fetchUrl(sessionId: string, imageId: string): Promise<string> {
  const { mimeType, data } = await request("session.image", { sessionId, imageId });
  return `data:${mimeType};base64,${data}`;
}

export function useImage(sessionId: string, id: string): ImageState {
  const key = `${sessionId}\n${id}`;
  // The state carries the key it was loaded for, so that a changed `id` does not show the image
  // before it.
  const [loaded, setLoaded] = useState<{ key: string; state: ImageState }>();
  useEffect(() => {
    let wanted = true;
    urls
      .get(key, () => fetchUrl(sessionId, id))
      .then(
        (url) => wanted && setLoaded({ key, state: { kind: "ready", url } }),
        (failure: unknown) => {
          // Logged even if the image is no longer wanted.
          console.warn("An image could not be read", failure);
          if (wanted) setLoaded({ key, state: { kind: "gone" } });
        },
      );
    // After a change of image or an unmount, a late result sets no state here.
    return () => {
      wanted = false;
    };
  }, [key, sessionId, id]);
  if (loaded?.key === key) return loaded.state;
  // A URL that is still kept shows in the first render, before the effect has run.
  const url = urls.arrived(key);
  return url === undefined ? { kind: "loading" } : { kind: "ready", url };
}
