// npm puts a shell between itself and the program. When npm is told to end, by a supervisor or a script, that shell ends
// without a word to the program, which would go on and keep its port.

const starter = process.ppid

if (process.env.npm_lifecycle_event) {
  const timer = setInterval(() => {
    if (process.ppid === starter && isAlive(starter)) return
    clearInterval(timer)
    process.kill(process.pid, 'SIGTERM')
  }, 500).unref()
}

function isAlive(pid) {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return error.code === 'EPERM'
  }
}
