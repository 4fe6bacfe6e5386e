/**
 * Every call of a window carries this header, and no link, picture or web tool can: whoever is merely led to an address of the server
 * does not pass for its user. The value is the key that this browser got when somebody signed in, else "1".
 */
export const windowHeader = 'x-morvalen-window'
