test3.sendNote('early');
