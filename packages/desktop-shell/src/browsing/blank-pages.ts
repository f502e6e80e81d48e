// Pages for drawings. These come in rows, and a page takes a third of a drawing's time to open: the next is made ahead.
import type { Session } from "../engine";

const KEPT_MS = 15_000;

export interface BlankPage {
  readonly session: Session;
  close(): void;
}

export class BlankPages {
  private spare: Promise<BlankPage | undefined> | undefined;
  private expiry: NodeJS.Timeout | undefined;

  constructor(private readonly open: () => Promise<BlankPage>) {}

  take(): Promise<BlankPage> {
    const { spare } = this;
    const taken = Promise.resolve(spare).then((page) => (page && !page.session.ended ? page : this.open()));
    // Where it cannot be made, the drawing that wants it tries again and learns why.
    this.spare = taken.then(this.open).catch(() => undefined);
    clearTimeout(this.expiry);
    this.expiry = setTimeout(() => this.dropSpare(), KEPT_MS).unref();
    return taken;
  }

  private dropSpare(): void {
    void this.spare?.then((page) => page?.close());
    this.spare = undefined;
  }
}
