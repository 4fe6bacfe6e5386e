/** Streams, sockets and pictures can't carry headers. This in their address speaks for whoever has asked for it. */
export const urlTokenParameter = 'mv_url_token'
