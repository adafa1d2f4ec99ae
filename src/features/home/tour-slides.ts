import type { IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";

export interface TourSlide {
  icon: IconName;
  title: string;
  text: Words;
}

interface Newcomer {
  handle: string | undefined;
  indiaWords: boolean;
  /** Their computer can check them by face or finger. */
  hasBiometrics: boolean;
  /** A linked device doesn't keep the 12 words, and so can't show them. */
  hasWords: boolean;
  /** What it is called. */
  device: string;
}

/** What a newcomer is told: what the account is, how to guard it, and what to turn on. The last one asks for it. */
export function tourSlides({
  device,
  handle,
  hasBiometrics,
  hasWords,
  indiaWords,
}: Newcomer): [TourSlide, ...TourSlide[]] {
  const comeBack: TourSlide = {
    icon: "fingerprint",
    title: "Face ID or fingerprint",
    text: `Deleted Velmura by accident? Come back on this ${device} with your face or fingerprint — no 12 words needed. Turn it on in Settings → Security → Come back on this ${device} with Face ID.`,
  };
  const guardTheWords: TourSlide[] = [
    {
      icon: "vpnKey",
      title: "Save your 12 words",
      text: indiaWords
        ? "They are your account. There is no email behind it, and your number is sealed, so nobody can reset them for you — not even us. Write them down from Settings → Account → Recovery phrase."
        : "They are your account. There is no phone number or email behind it, so nobody can reset them for you — not even us. Write them down from Settings → Account → Recovery phrase.",
    },
    {
      icon: "qrCode2",
      title: "Your recovery code",
      text: "A printable QR code that holds your 12 words, locked by its own seven-word key. Keep the print and the key apart. Make one in Settings → Account → Recovery code.",
    },
  ];
  return [
    {
      icon: "alternateEmail",
      title: "You are in",
      text: handle
        ? [
            "Your :Handle is :{0} — the name people see, and Velmura never learns it. Change it any time in Settings → Account → Your :Handle.",
            handle,
          ]
        : "Pick the :Handle people see in Settings → Account → Your :Handle. Velmura never learns it.",
    },
    ...(hasWords ? guardTheWords : []),
    ...(hasBiometrics && hasWords ? [comeBack] : []),
    {
      icon: "notificationsActive",
      title: "Notifications",
      text: "Let Velmura tell you when a message or a call arrives. Choose what a notification may show, and check background delivery, in Settings → Notifications.",
    },
  ];
}
