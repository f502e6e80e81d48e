// Where Tolvan's maker is found on the network. Whatever has no address here is neither offered nor asked.

export interface Maker {
  /** The web site's two editions, each ending in a slash. */
  readonly site?: { readonly en: string; readonly "zh-CN": string };
  readonly repository?: string;
  /** Serves models and takes problem reports. TOLVAN_KORRIN_GATEWAY goes before it. */
  readonly gateway?: string;
  readonly updates?: {
    /** The folder of releases, by the platform's name ("win32", "darwin"). */
    readonly feeds: Readonly<Record<string, string>>;
    /** The Ed25519 key, as PEM, whose signature every release must carry. */
    readonly publicKey: string;
  };
}

/** Empty while we own no domain: a guessed one could be anybody's. */
export const MAKER: Maker = {};
