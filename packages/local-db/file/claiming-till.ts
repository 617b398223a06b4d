import { claimFolder } from './claim'

// A till that says whether it got its folder, and then lives on.
console.log(claimFolder(process.argv[2]!) ? 'mine' : 'taken')
setInterval(() => {}, 1000)
