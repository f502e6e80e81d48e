import react from "@vitejs/plugin-react";
import { defaultClientConditions, defineConfig } from "vite";

export default defineConfig({
  root: "src/renderer",
  base: "./",
  plugins: [react()],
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
