// What the user has typed into password and code fields, kept in memory alone to take it out of what the model reads:
// a page may log it, show it, or send it in an address under any name.
import { withoutSecrets } from "./page-agent";

const MOST_KEPT = 50;
const SHORTEST = 4;
const LONGEST = 500;
/** Such as "admin" or "2026", which a page also uses for its own ends. */
const EVERYDAY = /^([a-z]{1,8}|\d{1,5})$/i;

function patternOf(secret: string, keepsPaths: boolean): RegExp {
  const inForm = new URLSearchParams({ "": secret }).toString().slice(1);
  const inJson = JSON.stringify(secret).slice(1, -1);
  const spellings = [
    inJson,
    secret,
    inForm,
    inForm.replaceAll("+", "%20"),
    encodeURIComponent(Buffer.from(secret).toString()),
  ];
  const any = spellings.map((text) => text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&")).join("|");
  const before = EVERYDAY.test(secret)
    ? String.raw`(?<==|= \u201c|":\s?")`
    : String.raw`(?<![a-zA-Z\d${keepsPaths ? "/" : ""}])`;
  return new RegExp(String.raw`${before}(${any})(?![a-zA-Z\d])`, "g");
}

export class TypedSecrets {
  /** The latest first. */
  private typed: string[] = [];

  get anyTyped(): boolean {
    return this.typed.length > 0;
  }

  /** Takes a field's whole text after each key. One letter more or less is the same secret, still being typed. */
  note(text: string): void {
    if (text === "" || text.length > LONGEST) return;
    const [last = ""] = this.typed;
    const goesOn = text.slice(0, -1) === last || last.slice(0, -1) === text;
    this.typed = [text, ...this.typed.slice(goesOn ? 1 : 0, MOST_KEPT - 1)];
  }

  /**
   * Also takes out what an address itself names a secret, whoever typed that. With `keepsPaths` it leaves the names in
   * paths, for pages that nobody else serves: "demo-shop" may be a password there and a project as well.
   */
  hide(text: string, keepsPaths = false): string {
    return this.typed
      .filter(({ length }) => length >= SHORTEST)
      .sort((a, b) => b.length - a.length)
      .reduce((rest, secret) => rest.replace(patternOf(secret, keepsPaths), "…"), withoutSecrets(text));
  }
}
