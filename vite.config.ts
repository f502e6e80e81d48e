import react from "@vitejs/plugin-react";
import { defaultClientConditions, defineConfig, type Plugin } from "vite";

/** Files come in the order of asking. With its styles there first, the page sets up its fonts while the scripts arrive. */
const stylesFirst: Plugin = {
  name: "styles-first",
  transformIndexHtml: {
    order: "post",
    handler: (html) => html.replace(/(<script type="module".*?)(<link rel="stylesheet"[^>]*>)/s, "$2$1"),
  },
};

export default defineConfig({
  root: "src/renderer",
  base: "./",
  plugins: [react(), stylesFirst],
  resolve: { conditions: ["tolvan-source", ...defaultClientConditions] },
  // The diagram worker loads each kind of diagram when it first draws one.
  worker: { format: "es" },
  build: {
    outDir: "../../dist/renderer",
    emptyOutDir: true,
    target: "esnext",
    // Inlined fonts would be part of every window's start, and the page's policy allows only its own files.
    assetsInlineLimit: 0,
    reportCompressedSize: false,
    chunkSizeWarningLimit: 4096,
    rolldownOptions: {
      output: {
        // What every window starts with comes in three files, which the engine takes in and compiles side by side.
        codeSplitting: {
          groups: [
            { name: "react", test: /node_modules[\\/](react|react-dom|scheduler)[\\/]/ },
            { name: "strings", test: /shared[\\/]strings[\\/]/ },
            { name: "app", tags: ["$initial"] },
          ],
        },
      },
    },
  },
});
