export { parseSkillBlock } from "../api/skill-block";
export {
  CONTEXT_FILE_NAMES,
  type ContextFile,
  loadProjectContextFiles,
  loadSystemPromptFile,
  MAX_CONTEXT_FILE_BYTES,
  readFirstFile,
  unreadInstructions,
} from "./context-files";
export { offerToExtensions } from "./extension-files";
export { parseFrontmatter, textField } from "./frontmatter";
export {
  DefaultResourceLoader,
  type DefaultResourceLoader as ResourceLoader,
  type ResourceLoaderOptions,
} from "./resource-loader";
export { formatSkillsForPrompt, loadSkills, type Skill } from "./skills";
export { loadTemplates, type PromptTemplate } from "./templates";
