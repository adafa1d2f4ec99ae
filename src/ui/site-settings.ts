import type { AppState } from "#core/hall.ts";

/** What the user has refused the window, such as the microphone, only they can allow again, in the browser. */
export async function openSiteSettings({ program, snacks }: AppState): Promise<void> {
  const words = program.lang.tx(
    "Click the icon to the left of the address above, and turn on what Velmura may use. Then close this window.",
  );
  if (!(await program.platform.desk.openSiteSettings(words)))
    snacks.showVelmuraSnack("Change this in the browser’s site settings for this window.");
}

/** For a notice that something was refused. */
export function siteSettingsAction(app: AppState): { label: string; run(): void } {
  return { label: "Open Settings", run: () => app.aside("site_settings_fail", openSiteSettings(app)) };
}
