// Designs as files: a whole canvas as a folder, and one design as a page that opens anywhere.
export {
  CANVAS_FOLDER,
  type Canvas,
  canvasFiles,
  designName,
  folderReader,
  PROJECT_DESIGN_FOLDER,
  readCanvas,
  withFreeNames,
} from "./canvas-folder";
export { htmlExport } from "./html-export";
