// Tables that are written in several files and used as one.

type Joined<Table> = (Table extends unknown ? (table: Table) => void : never) extends (table: infer All) => void
  ? All
  : never;

/** One table with the entries of all. Throws for a name given twice, where a spread would silently keep the last. */
export function joinTables<Table extends object>(tables: readonly Table[]): Joined<Table> {
  const joined = new Map<string, unknown>();
  for (const [name, entry] of tables.flatMap((table) => Object.entries(table))) {
    if (joined.has(name)) throw new Error(`${name} is given twice.`);
    joined.set(name, entry);
  }
  return Object.fromEntries(joined) as Joined<Table>;
}
