/** Whether Velmura has an entry with Google by which users could sign in. It has none. */
const isOffered = false;

type Headers = Readonly<Record<string, string>>;

/** The way to the user's consent that Velmura may keep files in their Drive. */
export const GoogleDriveAuth = {
  /** True when they have given it. */
  async connect(): Promise<boolean> {
    return isOffered;
  },

  /** What a request has to carry; nothing while they haven't signed in. */
  async headers(): Promise<Headers | undefined> {
    return undefined;
  },
};
