/** The build makes this list: see scripts/licences.ts. */
declare module "virtual:licences" {
  export interface Licence {
    name: string;
    version: string;
    /** The licence's short name, such as "MIT". */
    kind: string;
    /** Empty where a package names its licence and brings no text of it. */
    text: string;
  }
  const licences: readonly Licence[];
  export default licences;
}
