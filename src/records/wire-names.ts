/** What accounts, devices and blobs may be called. Peers name them, and the names become parts of keys and paths. */
const accountForm = /^[A-Za-z0-9-]{1,64}$/;
const deviceForm = /^[\w-]{1,64}$/;

export function isAccountName(value: unknown): value is string {
  return typeof value === "string" && accountForm.test(value);
}

export function isDeviceName(value: unknown): value is string {
  return typeof value === "string" && deviceForm.test(value);
}
