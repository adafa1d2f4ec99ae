import { toHex } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { stampOf, timeOfStamp } from "./backup-names.ts";

const objectName = /^(\d{14})-([0-9a-f]{8})\.vlmb$/;

/** Where the law of an account's country may have its data kept. */
export type CloudRegion = "eu" | "in";
export const cloudRegions: readonly CloudRegion[] = ["eu", "in"];

/** What backups are called in the backup cloud: nothing in it leads to the account. */
export const VelmuraCloud = {
  nameFor(time: number, chain = toHex(randomBytes(4))): string {
    return `${stampOf(time)}-${chain}.vlmb`;
  },

  timeOf(name: string): number | undefined {
    const stamp = objectName.exec(name)?.[1];
    return stamp === undefined ? undefined : timeOfStamp(stamp);
  },

  chainOf(name: string): string | undefined {
    return objectName.exec(name)?.[2];
  },

  regionForCell(cell: string | undefined): CloudRegion {
    return cell === "cell2" ? "in" : "eu";
  },

  /** The region of a place. One that says nothing of it is in Europe. */
  regionOf({ region }: { readonly region?: string | undefined }): CloudRegion {
    return region === "in" ? "in" : "eu";
  },
};
