/**
 * Covers signing in by passkey and signing out all browsers. The text on unsupported pages
 * reflects a rule of WebAuthn: browsers offer passkeys only in a secure context, which means https
 * or the local machine. Passkeys are also bound to a site's domain, hence the note for one that
 * works only at another address. The sign-out message makes exact promises: this browser is
 * included, paired devices stay connected and agents go on working. The failure text says that
 * nobody was signed out, which holds only if a failed attempt ends no sign-in. A cancelled setup
 * is worded apart from a failed one.
 */
export const passkeys = {
  'settings.morvalen.passkeys.title': 'Signing in',
  'settings.morvalen.passkeys.field.currentDevice': 'Passkey for this device',
  'settings.morvalen.passkeys.field.currentDeviceInfo': 'Sign in with your fingerprint, face or device code in place of the password.',
  'settings.morvalen.passkeys.field.unsupported':
    'Passkeys need a page that came from this server itself, over https or on its own computer.',
  'settings.morvalen.passkeys.actions.add': 'Add',
  'settings.morvalen.passkeys.actions.cancelSetup': 'Cancel',
  'settings.morvalen.passkeys.actions.removing': 'Deleting…',
  'settings.morvalen.passkeys.actions.deleteAria': 'Delete passkey {label}',
  'settings.morvalen.passkeys.actions.signOutEverywhere': 'Sign out everywhere',
  'settings.morvalen.passkeys.actions.signingOut': 'Signing out…',
  'settings.morvalen.passkeys.signOut.title': 'Signed-in browsers',
  'settings.morvalen.passkeys.signOut.description':
    'For when a device was lost. Whoever knows the password can come back: change it, too, if that is somebody else.',
  'settings.morvalen.passkeys.signOut.question': 'Sign out everywhere?',
  'settings.morvalen.passkeys.signOut.message':
    'Every browser has to sign in again, this one too. Paired devices stay connected: remove those under Devices. Agents go on working.',
  'settings.morvalen.passkeys.state.loading': 'One moment…',
  'settings.morvalen.passkeys.state.noneSaved': 'No passkeys yet.',
  'settings.morvalen.passkeys.state.passwordAbove': 'With a password, set above, people sign in here, by passkey too.',
  'settings.morvalen.passkeys.state.uiPasswordRequired':
    'This server has no password: it lets in only windows on its own machine, and devices that you have added. Set MORVALEN_UI_PASSWORD when you start it to have people sign in, by passkey too.',
  'settings.morvalen.passkeys.item.lastUsed': 'Last used {time}',
  'settings.morvalen.passkeys.item.added': 'Added {time}',
  'settings.morvalen.passkeys.item.otherAddress': 'only at {address}',
  'settings.morvalen.passkeys.toast.loadFailed': 'The server could not say how people sign in.',
  'settings.morvalen.passkeys.toast.added': 'Passkey added',
  'settings.morvalen.passkeys.toast.addFailed': 'The passkey could not be added',
  'settings.morvalen.passkeys.toast.setupCanceled': 'No passkey was added.',
  'settings.morvalen.passkeys.toast.removed': 'Passkey deleted',
  'settings.morvalen.passkeys.toast.removeFailed': 'The passkey could not be deleted',
  'settings.morvalen.passkeys.toast.clearAuthFailed': 'Nobody was signed out',
} as const
