// `import text from "./x?script"` gives the module x, bundled into one self-running script, as text:
// for code that is handed to a page instead of being imported.
import { rolldown } from "rolldown";

const MARK = "?script";

/** @returns {import("rolldown").Plugin} */
export function scriptText() {
  return {
    name: "script-text",
    resolveId: {
      order: "pre",
      filter: { id: /\?script$/ },
      async handler(source, importer) {
        const found = await this.resolve(source.slice(0, -MARK.length), importer);
        return found && `\0${found.id}${MARK}.js`;
      },
    },
    load: {
      filter: { id: /\?script\.js$/ },
      async handler(id) {
        const input = id.slice(1, id.lastIndexOf(MARK));
        const bundle = await rolldown({
          input,
          moduleTypes: { ".css": "text" },
          resolve: { conditionNames: ["tolvan-source", "import"] },
        });
        const { output } = await bundle.generate({ format: "iife", minify: true });
        await bundle.close();
        return `export default ${JSON.stringify(output[0].code)};`;
      },
    },
  };
}
