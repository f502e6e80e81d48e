export { type ContextFile, loadProjectContextFiles, readFirstFile } from "./context-files";
export { parseFrontmatter, textField } from "./frontmatter";
export {
  DefaultResourceLoader,
  type DefaultResourceLoader as ResourceLoader,
  type ResourceLoaderOptions,
} from "./resource-loader";
export { parseSkillBlock, type SkillBlock } from "./skill-block";
export { formatSkillsForPrompt, loadSkills, type Skill } from "./skills";
export type { PromptTemplate } from "./templates";
