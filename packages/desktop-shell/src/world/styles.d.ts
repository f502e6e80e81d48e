// In a module that is bundled as a script, a style sheet is its text.
declare module "*/layer.css" {
  const text: string;
  export default text;
}
