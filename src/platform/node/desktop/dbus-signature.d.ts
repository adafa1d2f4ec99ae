/** The package has no types for this file. */
declare module "@homebridge/dbus-native/lib/signature.js" {
  export interface BusType {
    /** "a" for a list, "{" for a pair of a dictionary, "(" for a structure, "v" for a value that brings its own type. */
    readonly type: string;
    readonly child: readonly BusType[];
  }
  export default function parse(signature: string): BusType[];
}
