import { type Desk, type Notices, PlatformError } from "../platform.ts";

export const pageDesk: Desk = {
  copy: (text) => navigator.clipboard.writeText(text),
  paste: () => navigator.clipboard.readText(),
  async share(what) {
    if (!("share" in navigator)) throw new PlatformError("not-available", "this browser can't share");
    try {
      await navigator.share(what);
      return true;
    } catch (error) {
      if ((error as Error).name === "AbortError") return false;
      throw error;
    }
  },
};

export function pageNotices(): Notices {
  const shown = new Map<string, Notification>();
  return {
    async allowed() {
      if (!("Notification" in window)) return false;
      const answer = Notification.permission;
      return (answer === "default" ? await Notification.requestPermission() : answer) === "granted";
    },
    async show({ id, title, body, silent = false }, onTap) {
      const notice = new Notification(title, { tag: id, body, silent });
      shown.set(id, notice);
      notice.onclick = () => {
        window.focus();
        notice.close();
        onTap();
      };
      notice.onclose = () => {
        if (shown.get(id) === notice) shown.delete(id);
      };
    },
    async cancel(id) {
      shown.get(id)?.close();
    },
  };
}
