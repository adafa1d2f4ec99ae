import { topic } from "../guide.ts";

/** First steps, and the program itself. */
export const starting = [
  topic(
    "hello",
    "ok 3, okay 3, cool 3, great 3, nice 3, super 3, thx 3, welcome 3, hi 3, hello 3, hey 3, thanks 3, thankyou 3, bye 3, good morning 4, good evening 4, good afternoon 4, namaste 4, namaskara 4, thank you 4, good night 4",
    "Hello from :Velmura! Ask me anything about the app: how something works, what a relay can and can’t see, or how to stay safe. I answer from a guide on this device, so ask freely.",
  ),
  topic(
    "help",
    "help 4, need help 6, how to use 5, how do i use 5, guide 4, manual 4, instructions 4, tutorial 4, what can i ask 6, topics 4, user guide 6, where do i start 6, confused 4, lost 2",
    "Ask in a few plain words, such as “How do I add a contact?”, “How do I see my 12 words?”, “How do disappearing messages work?” or “What can the relay see?”. To reach a person, open Settings → About Velmura → Contact support.",
  ),
  topic(
    "get_started",
    "get started 8, getting started 8, first steps 8, i am new 7, new here 7, sign up 7, register 5, create an account 8, make an account 8",
    "Three things come first. Write down your twelve words from Settings → Account → Recovery phrase. Choose the name that others see, under Settings → Account. Then click “New chat”, “Add :Handle” and “Share invite”, and send the link to a friend.",
  ),
  topic(
    "desktop_india",
    "desktop in india 10, computer in india 10, laptop in india 10",
    "Velmura on a computer needs no phone, in India or elsewhere: you make your account right here. Only whoever runs your relay could demand a verified number, which takes one SMS from your phone.",
  ),
  topic(
    "account_id",
    "account id 8, my id 6, uuid 6, user id 7",
    "Your Account ID is a random code by which the relay knows your account. Somebody who has it can send you a request, but can’t sign in as you or read anything. You find it under Settings → Account, where a click copies it.",
  ),
  topic(
    "qr",
    "qr 6, qr code 7, scan a code 7",
    "Your invite is also shown as a QR code, in the sheet behind “New chat” and “Add :Handle”. Your friend chooses “Scan a code” there, and shows it to the camera or opens a picture of it. Pasting the invite link does the same.",
  ),
  topic(
    "add_contact",
    "add a contact 8, add contact 8, add a friend 8, add someone 7, add a handle 9, new contact 7, add my friend 8, add friend 8, add people 6, add a person 7, add a new contact 8, add somebody 7, add a user 7, connect with 5",
    "Click “New chat”, then “Add :Handle”, and paste your friend’s invite link or Account ID. You can give them a name that stays on your device. There is no directory of names to search.",
  ),
  topic(
    "send_message",
    "send a message 6, write a message 7, start a chat 7, new line 7",
    "Click a chat, type, and press Enter. Shift and Enter begin a new line. For somebody who isn’t in your list yet, click “New chat” first. What you don’t send waits in that chat.",
  ),
  topic(
    "copy_message",
    "copy 4, copy a message 8, copy text 7, select messages 7",
    "Choose Copy in the message’s menu, or mark a part of its text with the mouse. A message whose sender chose “Don’t allow saving”, and one that is to be viewed once, can’t be copied.",
  ),
  topic(
    "clear_chat",
    "clear chat 8, clear a chat 8, delete chat 8, delete a chat 8, delete conversation 8, delete a contact 8, delete contact 8, remove a contact 8, remove contact 8, remove a friend 8, delete a friend 8, delete a conversation 8, delete the chat 8, delete this chat 8, clear history 8, clear my chat 8, delete all messages 9, delete my chat 8, unfriend 7, rid of a chat 8",
    "“Clear chat”, on the contact’s page or in a group’s menu, removes its messages and files from this device, and keeps the contact. “Delete chat” removes the contact too. Neither touches the other side’s copy, and neither can be undone.",
  ),
  topic(
    "mute",
    "mute 9, unmute 6, silence 5, do not disturb 7, mute a 6",
    "Choose “Mute notifications” in a chat’s menu, or with a right click in the list. Its messages still arrive and are counted, without a banner or a sound. Behind the lock or without the window, you may still see “New message”. To silence all chats, look under Settings → Notifications.",
  ),
  topic(
    "open_source",
    "open source 8, source code 8, licence 5, license 5",
    "Velmura is built from its sources on your own computer, so you can read them in the folder that it came in. The software of others that it uses is listed under Settings → About Velmura → Open-source licenses.",
  ),
  topic(
    "franking",
    "franking 9, evidence 7, proof 5, prove 5, export as evidence 9",
    "Texts that you receive carry a proof of who sent them, which only your relay’s support board can check. A report, and “Export as evidence” in a message’s menu, include it. Edited messages and most texts in groups have none.",
  ),
  topic(
    "bot_gate",
    "captcha 8, proof of work 9, bots 4, fake accounts 7",
    "A relay can ask your computer to solve a small puzzle before it makes an account or takes a ticket. That costs you a moment, costs a spammer a great deal, and tells nobody anything about you.",
  ),
  topic(
    "tour",
    "tour 6, welcome tour 8, intro again 7, onboarding 6",
    "Settings → About Velmura → Replay welcome tour shows the slides of your first start again. They take about a minute, and you can leave them at any point. For anything that they don’t cover, ask me here.",
  ),
  topic(
    "videos",
    "tutorial 6, tutorials 6, how velmura works 8, video guide 7, video guides 7, explainer 5, explainer videos 8, help videos 8, teach me 4",
    "Settings → About Velmura → How Velmura works lists short videos, where some are published. Each is downloaded only when you click it, without your account, and plays only if the publisher has signed it.",
  ),
  topic(
    "legal",
    "terms 6, privacy policy 8, eula 8, legal 5, gdpr 7",
    "Both documents are part of the program, and can be read without a network: Settings → About Velmura → Terms & EULA and Settings → About Velmura → Privacy policy. Whoever runs your relay may have terms of their own.",
  ),
  topic(
    "company",
    "company 5, who owns 8, who is behind 3, who s behind 3, headquarters 7, investor 6",
    "This guide names no company or address, and I won’t make one up. The party that matters for your data is whoever runs your relay.",
  ),
  topic(
    "call_recording",
    "record a call 9, call recording 8, record calls 8, recording a call 9, record my call 9, record the call 9, record a video call 10, recording calls 9, calls recorded 9, recording my call 9",
    "“Record” on the screen of a call asks everybody there first, and each of them can refuse. The recording is kept sealed, in the Calls tab under Records. Nothing can stop somebody from recording with another program or device.",
  ),
  topic(
    "screen_share",
    "share my screen 9, screen share 8, screen sharing 8, present my screen 8",
    "Once a call is connected, click Share and pick a window or a screen in your browser’s picker. It is encrypted like the rest of the call. “Stop share”, or the browser’s own button, ends it.",
  ),
  topic(
    "transcripts",
    "transcript 5, transcribe 7, speech to text 9, captions 5",
    "This build doesn’t turn speech into text, neither for calls nor for voice notes. No sound of yours is ever sent to an outside service for that.",
  ),
  topic(
    "call_trouble",
    "can t hear 8, cannot hear 8, call quality 8, call drops 8, call failed 8, no sound 7, microphone 5, mic 4, microphone not 8, microphone doesn 8, mic not 8, mic doesn 8, camera not 8, camera doesn 8, camera isn 8, calls not working 9, call not working 9, no audio 7, cant hear 8, call keeps 8, calls don t work 9, call doesn t work 9",
    "Check that your browser lets Velmura’s window use the microphone, and that the right output is chosen in the call. A call that loses its connection says “Reconnecting…” and returns by itself. On a weak network, turn the camera off.",
  ),
  topic(
    "my_name",
    "change my name 9, change my handle 9, my name 5, display name 7, change my username 9, change username 9, change name 8, change handle 9, set my name 8",
    "Your :Handle is under Settings → Account. Change it whenever you like: your contacts are sent the new one, sealed like a message. Names that look like Velmura’s own are reserved.",
  ),
  topic(
    "version",
    "version 6, build number 8, which build 8",
    "Settings → About Velmura shows your version and build. Settings → About Velmura → Build attestation copies a line that says exactly which sources it was made from, which is useful in a ticket.",
  ),
  topic(
    "data_hub",
    "data tab 9, shared media 8, all my photos 8, find a photo 8, find a file 8, gallery 4",
    "The Data tab lists the pictures, videos, documents, voice notes and links of all your chats, to search, open, export or delete. “Data” in a chat’s menu shows those of that chat alone.",
  ),
  topic(
    "web_version",
    "web version 9, in the browser 7, website 5, web app 8",
    "Velmura opens in a window of your browser, but it is served by a program on your own computer, and your keys stay there. There is no website where you could read your chats. Don’t type your twelve words into one.",
  ),
  topic(
    "two_factor",
    "two factor 9, 2fa 9, pin 4, velmura pin 8, second factor 9, forgot my pin 9, change my password 8, forgot my password 9, forgot password 9, reset my password 9, reset password 9, change my pin 9, reset my pin 9, forgot pin 9, set a pin 8, wrong pin 8, two step 9",
    "Your PIN is the second factor: with one set, your twelve words alone don’t let a new device in. Set or change it under Settings → Account → Velmura PIN. After a change, your other devices get nothing new until you have typed the new one there. If you forget it, choose “Forgot PIN?”: at the lock, your twelve words replace it. On a new device, a passkey that you have set up for it does so at once, and otherwise a reset takes seven days, in which your devices are warned and can cancel it.",
  ),
  topic(
    "velmura_code",
    "velmura code 9, ten characters 8, account code 7",
    "Your Velmura code is ten characters made from your Account ID. It names your account to a support board or a website that belongs to your relay, and is never a way to find or reach you. It is under Settings → Account → Velmura code.",
  ),
  topic(
    "multiple_accounts",
    "multiple accounts 9, second account 9, two accounts 9, switch account 9, add account 8, log out 7, sign out 7, logout 7, log off 7, another account 8, more than one account 9, switch between accounts 9",
    "Click your avatar and choose “Add account”. Each account has its own words, chats and settings, and the same menu switches between them. Only the one that is open gets messages; the others’ wait at the relay. If yours has a PIN, “Add account” also turns on “Require unlock”, so that nobody else here opens it. To leave one, choose Settings → Account → Log out.",
  ),
  topic(
    "battery",
    "battery 5, drain 5, power use 7, cpu 5, slow 5, lag 5, laggy 5, memory 4",
    "Velmura draws only what changes. Settings → Experience → Battery & performance has a saver that stops animations.",
  ),
  topic(
    "permissions",
    "permission 6, microphone access 8, camera access 8, allow access 7",
    "Your browser asks the first time that Velmura needs the microphone, the camera, your position or notifications. Each is used only for what you have just clicked. You can take them back in the browser’s site settings for this window.",
  ),
  topic(
    "age",
    "how old 7, minimum age 9, age 4, children 6, kids 6",
    "The terms ask that you are 16 or older. Velmura doesn’t know your age or anything else about you, so it can’t check. You can read them under Settings → About Velmura → Terms & EULA.",
  ),
  topic(
    "install_android",
    "android 5, apk 7, play store 8, install on android 9, use it on my phone 8, use velmura on my phone 8, mobile app 8, phone app 8, on mobile 4, smartphone 6, in on my phone 8",
    "This build runs on computers, and comes with no app for Android. Be careful with any app in a store that calls itself Velmura, and never type your twelve words into one that you can’t trace to its makers.",
  ),
  topic(
    "install_iphone",
    "iphone 5, ipad 6, app store 8, ios 5, install on iphone 9",
    "This build runs on computers, and comes with no app for an iPhone or iPad. Be careful with any app in a store that calls itself Velmura, and never type your twelve words into one that you can’t trace to its makers.",
  ),
  topic(
    "install_mac",
    "mac 6, macos 7, macbook 7, install on mac 9",
    "On a Mac, install Node.js 18.15 or newer, open Velmura’s folder in a terminal and run “npm start”. It sets up what it needs and opens its window. Nobody has tried it on a Mac yet.",
  ),
  topic(
    "install_windows",
    "windows 6, install on windows 9, pc 4",
    "On Windows, install Node.js 18.15 or newer, open the Command Prompt in Velmura’s folder and run “npm start”. It sets up what it needs and opens its window. It has hardly been tried on Windows yet.",
  ),
  topic(
    "update_how",
    "how do i update 9, how to update 9, update velmura 8, check for updates 9, latest version 8, update 5, upgrade 5, new version 7, update the app 8",
    "Choose Settings → About Velmura → Check for updates. If there is a newer build, Velmura downloads it, checks its signature and starts it. Your account and chats stay as they are.",
  ),
  topic(
    "desktop_app",
    "desktop app 8, desktop 4, start with my computer 9, tray 6, autostart 7",
    "You are using it: a program on this computer, with a window from your browser. Closing the window ends it, unless you allow background delivery under Settings → Notifications. Then it goes on, and starts when you log in. It has no tray icon.",
  ),
  topic(
    "beta",
    "beta 6, is it stable 8, is it finished 8",
    "Velmura is young, and this is a beta: what is there is meant to be dependable, but it hasn’t been tried by many yet. If something goes wrong, please tell it under Settings → About Velmura → Contact support.",
  ),
  topic(
    "beta_to_launch",
    "after the beta 9, beta ends 9, launch 5, keep my account 8",
    "Your account is its twelve words, and an update leaves it and your chats as they are. This guide knows no date for the end of the beta. Keep the words on paper, whatever happens to the program.",
  ),
];
