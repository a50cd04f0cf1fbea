/**
 * Lets TypeScript take imported stylesheets and HTML files as plain strings.
 */
declare module "*.css" {
  const text: string;
  export default text;
}

declare module "*.html" {
  const text: string;
  export default text;
}
