import { V4Profile } from "../profiles/pages/own-profile.tsx";

/** The user's own profile, as a tab. */
export function ProfileTab() {
  return <V4Profile />;
}
